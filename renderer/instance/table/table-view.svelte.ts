import { searchable } from '../../base/formats/texts.ts';

interface Column<Row> {
  compare: (a: Row, b: Row) => number;
  /** Whether the largest or newest is at the top until the user turns the order round. */
  startsDescending?: boolean;
}

interface TableOptions<Row, Name extends string> {
  rows: () => readonly Row[];
  columns: Readonly<Record<Name, Column<Row>>>;
  sortedBy: Name;
  /** Rows of a higher group stay above the others, however the table is sorted. */
  groupOf?: (row: Row) => number;
  /** What the filter looks through. */
  textsOf: (row: Row) => readonly string[];
}

/** What a table shows of its rows: those that match a filter, sorted by one column. */
export class TableView<Row, Name extends string> {
  readonly #options: TableOptions<Row, Name>;
  #sortedBy: Name;
  #isDescending: boolean;
  filter = $state('');

  readonly #wanted = $derived(searchable(this.filter));

  /** All rows, sorted before they are filtered: typing a filter doesn't sort them again. */
  readonly #sorted = $derived.by(() => {
    const { rows, columns, groupOf = () => 0 } = this.#options;
    const { compare } = columns[this.#sortedBy];
    const sign = this.#isDescending ? -1 : 1;
    return rows().toSorted((a, b) => groupOf(b) - groupOf(a) || sign * compare(a, b));
  });

  /** The text of each row that the filter searches, made only when there is a filter. */
  readonly #texts = $derived(
    this.#sorted.map((row) => searchable(this.#options.textsOf(row).join('\n'))),
  );

  readonly rows: readonly Row[] = $derived.by(() => {
    const wanted = this.#wanted;
    if (!wanted) return this.#sorted;
    const texts = this.#texts;
    return this.#sorted.filter((_, index) => texts[index]!.includes(wanted));
  });

  constructor(options: TableOptions<Row, Name>) {
    this.#options = options;
    this.#sortedBy = $state(options.sortedBy);
    this.#isDescending = $state(this.#startsDescending(options.sortedBy));
  }

  get isFiltered(): boolean {
    return this.#wanted !== '';
  }

  get sortedBy(): Name {
    return this.#sortedBy;
  }

  get isDescending(): boolean {
    return this.#isDescending;
  }

  /** If the rows are sorted by this column already, turns their order round. */
  sortBy(column: Name): void {
    this.#isDescending =
      column === this.#sortedBy ? !this.#isDescending : this.#startsDescending(column);
    this.#sortedBy = column;
  }

  #startsDescending(column: Name): boolean {
    return this.#options.columns[column].startsDescending ?? false;
  }
}

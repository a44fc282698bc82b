export interface SearchableSelectOption {
  value: string;
  /** The search looks in this text and in `sublabel`. */
  label: string;
  /** A smaller text below the label. */
  sublabel?: string;
  /** A heading above the options that share it. */
  group?: string;
}

export interface SearchableSelectOption {
  value: string;
  /** Shown, and searched. */
  label: string;
  /** Smaller, below the label; searched, too. */
  sublabel?: string;
  /** A heading above the options that share it. */
  group?: string;
}

/** Quotes a text for a line of `sh`, which then takes it as it is: nothing in it is a command. */
export function quoteForSh(text: string): string {
  return `'${text.replaceAll("'", `'\\''`)}'`;
}

const REFERENCES: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
};

/** A text as it must stand in HTML and XML to be nothing but text. */
export function escapeMarkup(text: string): string {
  return text.replace(/[&<>"']/g, (character) => REFERENCES[character]!);
}

const CHARACTERS: Record<string, string> = {
  ...Object.fromEntries(
    Object.entries(REFERENCES).map(([character, reference]) => [reference, character]),
  ),
  // XML's own word for it.
  '&apos;': "'",
};

/** The way back. */
export function unescapeMarkup(markup: string): string {
  return markup.replace(/&(?:amp|lt|gt|quot|apos|#39);/g, (reference) => CHARACTERS[reference]!);
}

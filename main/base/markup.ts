const REFERENCES: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
};

/** Escapes a text for HTML and XML, so that nothing in it counts as markup. */
export function escapeMarkup(text: string): string {
  return text.replace(/[&<>"']/g, (character) => REFERENCES[character]!);
}

const CHARACTERS: Record<string, string> = {
  ...Object.fromEntries(
    Object.entries(REFERENCES).map(([character, reference]) => [reference, character]),
  ),
  // XML's own name for the apostrophe.
  '&apos;': "'",
};

export function unescapeMarkup(markup: string): string {
  return markup.replace(/&(?:amp|lt|gt|quot|apos|#39);/g, (reference) => CHARACTERS[reference]!);
}

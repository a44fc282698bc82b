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

/** The way back. */
export function unescapeMarkup(markup: string): string {
  const characters = Object.entries(REFERENCES);
  return markup.replace(
    /&(?:amp|lt|gt|quot|#39);/g,
    (reference) => characters.find(([, each]) => each === reference)![0],
  );
}

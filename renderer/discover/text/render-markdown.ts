import type { Config } from 'dompurify';

interface Options {
  /** Keeps single line breaks in a paragraph, which otherwise become spaces. */
  breaks?: boolean;
}

const FORM_ELEMENTS =
  'form fieldset legend label input textarea output button select datalist optgroup option';

/** Besides its usual work, the sanitizer removes what could look like a part of the program. */
const RULES: Config = {
  FORBID_TAGS: ['style', ...FORM_ELEMENTS.split(' ')],
  // `autoplay` would play sound that nobody asked for.
  FORBID_ATTR: ['class', 'id', 'popover', 'popovertarget', 'popovertargetaction', 'autoplay'],
  // With `data-` attributes, elements of the text could pass for the program's own.
  ALLOW_DATA_ATTR: false,
};

/** The converter and the sanitizer are only loaded when the first text is converted. */
export async function renderMarkdown(
  text: string | null | undefined,
  { breaks = false }: Options = {},
): Promise<string> {
  if (!text) return '';
  const [{ Marked }, sanitize] = await Promise.all([import('marked'), loadSanitizer()]);
  // The sanitizer removes form elements, so the boxes of task lists become characters.
  const checkbox = ({ checked }: { checked: boolean }) => (checked ? '☑ ' : '☐ ');
  const converter = new Marked({ breaks, renderer: { checkbox } });
  return sanitize(converter.parse(text, { async: false }));
}

/** For texts that come as HTML: the Markdown converter would take indented lines for code. */
export async function sanitizeHtml(html: string): Promise<string> {
  if (!html) return '';
  return (await loadSanitizer())(html);
}

async function loadSanitizer(): Promise<(html: string) => string> {
  const { default: purifier } = await import('dompurify');
  purifier.removeHook('afterSanitizeAttributes', describePicture);
  purifier.addHook('afterSanitizeAttributes', describePicture);
  return (html) => purifier.sanitize(html, RULES);
}

/** Adds an empty `alt`: without one, screen readers would read out the picture's address. */
function describePicture(element: Element): void {
  if (element.matches('img:not([alt])')) element.setAttribute('alt', '');
}

import type { Config } from 'dompurify';

interface Options {
  /** A single line break in a paragraph is shown as one. */
  breaks?: boolean;
}

const FORM_ELEMENTS =
  'form fieldset legend label input textarea output button select datalist optgroup option';

/** Besides its usual work, the sanitizer removes what could look like a part of the program. */
const RULES: Config = {
  FORBID_TAGS: ['style', ...FORM_ELEMENTS.split(' ')],
  // `autoplay` would play sound that nobody asked for.
  FORBID_ATTR: ['class', 'id', 'popover', 'popovertarget', 'popovertargetaction', 'autoplay'],
  // The program finds elements of its own by such attributes.
  ALLOW_DATA_ATTR: false,
};

/** The converter and the sanitizer are fetched with the first text. */
export async function renderMarkdown(
  text: string | null | undefined,
  { breaks = false }: Options = {},
): Promise<string> {
  if (!text) return '';
  const [{ Marked }, sanitize] = await Promise.all([import('marked'), loadSanitizer()]);
  // Form elements are removed, also the boxes of task lists.
  const checkbox = ({ checked }: { checked: boolean }) => (checked ? '☑ ' : '☐ ');
  const converter = new Marked({ breaks, renderer: { checkbox } });
  return sanitize(converter.parse(text, { async: false }));
}

/** For texts that come as HTML: a converter would take their indented lines for code. */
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

/** Without a description, screen readers would read out the picture's whole address. */
function describePicture(element: Element): void {
  if (element.matches('img:not([alt])')) element.setAttribute('alt', '');
}

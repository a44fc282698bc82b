/** The game's formatting codes: "§" and a character, in server messages, world names and logs. */

const COLORS: Readonly<Record<string, string>> = {
  0: '#000000',
  1: '#0000AA',
  2: '#00AA00',
  3: '#00AAAA',
  4: '#AA0000',
  5: '#AA00AA',
  6: '#FFAA00',
  7: '#AAAAAA',
  8: '#555555',
  9: '#5555FF',
  a: '#55FF55',
  b: '#55FFFF',
  c: '#FF5555',
  d: '#FF55FF',
  e: '#FFFF55',
  f: '#FFFFFF',
};

const STYLES = { l: 'bold', m: 'strikethrough', n: 'underline', o: 'italic' } as const;

export interface FormattedText {
  text: string;
  color?: string;
  bold?: true;
  strikethrough?: true;
  underline?: true;
  italic?: true;
}

export interface FormattingSegment extends FormattedText {
  /** The codes in front of the text, as they were written. */
  codes: string;
}

export function parseFormattingCodes(text: string): FormattingSegment[] {
  const segments: FormattingSegment[] = [];
  let current: FormattingSegment = { codes: '', text: '' };
  // Texts and codes take turns, beginning and ending with a text.
  const pieces = text.split(/(§[^])/u);
  pieces.forEach((piece, index) => {
    if (index % 2 === 0) {
      current.text += piece;
      return;
    }
    if (current.text) {
      segments.push(current);
      current = { ...current, codes: '', text: '' };
    }
    current = applyCode(current, piece);
  });
  if (current.text || current.codes) segments.push(current);
  return segments;
}

/** Leaves out the last segment if it holds only codes, with no text for them to format. */
export function formattingSegments(text: string): FormattedText[] {
  return parseFormattingCodes(text).filter((segment) => segment.text);
}

export function stripFormattingCodes(text: string): string {
  return text.replace(/§./gu, '');
}

function applyCode(segment: FormattingSegment, written: string): FormattingSegment {
  const code = written[1]!.toLowerCase();
  const codes = segment.codes + written;
  // A colour also ends the styles.
  if (Object.hasOwn(COLORS, code)) return { codes, text: '', color: COLORS[code] };
  if (code === 'r') return { codes, text: '' };
  const style = Object.hasOwn(STYLES, code) && STYLES[code as keyof typeof STYLES];
  return { ...segment, codes, ...(style && { [style]: true }) };
}

/*
 * Writes a flat record as an XML property list, with one line for each entry; `writeValue` picks
 * the element by the value's type.
 */
import { escapeMarkup } from '../../base/markup.ts';

type Value = string | string[] | true;

/** The form in which macOS reads what a program tells about itself. */
export function propertyList(entries: Record<string, Value>): string {
  const lines = Object.entries(entries).map(
    ([key, value]) => `<key>${key}</key>${writeValue(value)}\n`,
  );
  return `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0"><dict>
${lines.join('')}</dict></plist>
`;
}

function writeValue(value: Value): string {
  if (value === true) return '<true/>';
  if (typeof value === 'string') return `<string>${escapeMarkup(value)}</string>`;
  // Items go through `writeValue` again, so `['arm64']` becomes
  // `<array><string>arm64</string></array>`.
  return `<array>${value.map(writeValue).join('')}</array>`;
}

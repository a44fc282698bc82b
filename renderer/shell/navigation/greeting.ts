/** Greetings by month and day. They are English in every language. */
const GREETINGS: Readonly<Record<string, string>> = {
  '1-1': 'Happy New Year',
  '3-20': 'Happy Birthday Vexmoor',
  '5-18': 'Happy Minecraft Anniversary',
  '6-1': 'Happy Birthday Tolvan',
  '6-8': 'Happy Birthday Olvero',
  '11-14': 'Happy Birthday Tarnwick',
  '11-15': 'Happy Birthday Tarnwick',
  '12-31': 'Happy New Year',
};

/** Empty on most days. */
export function greetingOf(date: Date): string {
  return GREETINGS[`${date.getMonth() + 1}-${date.getDate()}`] ?? '';
}

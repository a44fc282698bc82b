import { messageByKey } from '../../messages/messages.ts';

export type DayPeriod =
  'early' | 'morning' | 'midday' | 'afternoon' | 'evening' | 'primetime' | 'night';

/** The hour at which each part of the day begins, and the number of its greetings. */
const PERIODS: readonly { from: number; period: DayPeriod; greetings: number }[] = [
  { from: 23, period: 'night', greetings: 10 },
  { from: 20, period: 'primetime', greetings: 8 },
  { from: 17, period: 'evening', greetings: 8 },
  { from: 14, period: 'afternoon', greetings: 9 },
  { from: 11, period: 'midday', greetings: 8 },
  { from: 8, period: 'morning', greetings: 8 },
  { from: 5, period: 'early', greetings: 8 },
  { from: 0, period: 'night', greetings: 10 },
];

const SUBTITLES = 2;

/** In the order of `Date.getDay()`. */
const WEEKDAYS = ['sun', 'mon', 'tue', 'wed', 'thu', 'fri', 'sat'] as const;

/**
 * Returns the greeting (without the player's name) and the line below it. Both depend only on the
 * day and the part of the day: opening the dashboard again doesn't change them.
 */
export function dailyGreeting(now: Date): { greeting: string; subtitle: string } {
  const { period, greetings } = PERIODS.find(({ from }) => now.getHours() >= from)!;
  const day = `${now.getFullYear()}-${now.getMonth()}-${now.getDate()}-${period}`;
  const greeting = hashToIndex(`${day}:greeting`, greetings + 1);
  const subtitle = hashToIndex(`${day}:subtitle`, SUBTITLES);
  return {
    // The highest number stands for the greeting of the weekday.
    greeting: messageByKey(
      greeting < greetings
        ? `dashboard_greeting_${period}_${greeting + 1}`
        : `dashboard_greeting_happy_${WEEKDAYS[now.getDay()]}`,
    ),
    subtitle: messageByKey(`dashboard_subtitle_${period}_${subtitle + 1}`),
  };
}

/** Returns an index below `count`, made from the 32-bit FNV-1a hash of the text. */
function hashToIndex(text: string, count: number): number {
  let hash = 0x811c9dc5;
  for (let at = 0; at < text.length; at++) {
    hash = Math.imul(hash ^ text.charCodeAt(at), 0x01000193);
  }
  return (hash >>> 0) % count;
}

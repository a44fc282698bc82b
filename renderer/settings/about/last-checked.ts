import { relativeTimeClock } from '../../base/formats/dates.ts';
import { localeStore } from '../../messages/locale.svelte.ts';
import { m } from '../../messages/messages.ts';

const MINUTE_MS = 60_000;

/** The time of the last successful check for updates, in words; empty for 0. */
export function formatLastChecked(time: number, now = relativeTimeClock.now): string {
  if (!time) return '';
  // The clock was set back after the check.
  if (time > now) return new Date(time).toLocaleString(localeStore.current);
  const minutes = Math.floor((now - time) / MINUTE_MS);
  if (minutes < 1) return m.settings_about_just_now();
  if (minutes < 60) return m.settings_about_minutes_ago({ count: minutes });
  const hours = Math.floor(minutes / 60);
  if (hours < 24) return m.settings_about_hours_ago({ count: hours });
  return m.settings_about_days_ago({ count: Math.floor(hours / 24) });
}

import emberWeekBanner from '../../../resources/event-banners/ember-week.png?url';
import type { DetailType, PageId } from '../../base/routing/navigation-store.svelte.ts';

/** A temporary event, such as a contest on a server. Its texts aren't translated. */
export interface DashboardEvent {
  id: string;
  kind: string;
  theme: string;
  /** If several events take place, the one with the highest priority is shown. */
  priority: number;
  /** False hides the event, whatever its dates. */
  active: boolean;
  collapsible: boolean;
  eyebrow: string;
  status?: string;
  title: string;
  description?: string;
  timeframe?: string;
  location?: string;
  highlights?: readonly string[];
  /** The event's server, whose icon in the server list is also the event's picture. */
  serverAddress?: string;
  bannerUrl?: string;
  /** The event's picture if there is no server icon. */
  imageUrl?: string;
  /** The first is the main one. */
  actions?: readonly DashboardEventAction[];
  /** Both times are in ISO 8601. */
  startsAt?: string;
  endsAt?: string;
}

export type DashboardEventAction = { label: string } & (
  | { kind: 'page'; page: PageId }
  | { kind: 'detail'; detailType: DetailType; slug: string }
  | { kind: 'external'; href: string }
);

export const DASHBOARD_EVENTS: readonly DashboardEvent[] = [
  {
    id: 'ember-week-2026',
    kind: 'contest',
    theme: 'ember',
    priority: 100,
    active: true,
    collapsible: true,
    eyebrow: 'Player versus player',
    status: 'Live now',
    title: 'Ember Week',
    description:
      'Seven days, one arena. Fight for points every evening; the best players of the week meet in the final.',
    timeframe: 'April 1 to 8, 2026',
    location: 'Block Arena',
    highlights: ['Champion rank', 'Ember cape on the server', 'Arena crates'],
    serverAddress: 'arena.example.org',
    bannerUrl: emberWeekBanner,
    actions: [{ kind: 'page', label: 'Find the server', page: 'servers' }],
    startsAt: '2026-04-01T00:00:00.000Z',
    endsAt: '2026-04-08T13:00:00.000Z',
  },
];

export function currentEvent(
  events: readonly DashboardEvent[],
  now: number,
): DashboardEvent | undefined {
  return events
    .filter((event) => isDashboardEventActive(event, now))
    .toSorted((a, b) => b.priority - a.priority)[0];
}

/** Ignores a start or an end that is missing or can't be read. */
function isDashboardEventActive(
  { active, startsAt, endsAt }: DashboardEvent,
  now: number,
): boolean {
  return active && !(now < timeOf(startsAt)) && !(now > timeOf(endsAt));
}

/** Returns milliseconds, or NaN for an event without an end. */
export function timeLeft({ endsAt }: DashboardEvent, now: number): number {
  return timeOf(endsAt) - now;
}

/** Returns hours, minutes and seconds, such as "100:02:03". */
export function formatCountdown(milliseconds: number): string {
  const seconds = Math.floor(milliseconds / 1000);
  return [seconds / 3600, (seconds / 60) % 60, seconds % 60]
    .map((part) => String(Math.floor(part)).padStart(2, '0'))
    .join(':');
}

/** Returns the event's server. If none has its exact address, a similar address or name will do. */
export function serverOfEvent<Server extends { name: string; address: string }>(
  { serverAddress }: DashboardEvent,
  servers: readonly Server[],
): Server | undefined {
  if (!serverAddress) return undefined;
  const wanted = serverAddress.toLowerCase();
  const label = wanted.split('.')[0]!;
  return (
    servers.find(({ address }) => address.toLowerCase() === wanted) ??
    servers.find(({ address, name }) => {
      const known = address.toLowerCase();
      return known.includes(wanted) || wanted.includes(known) || name.toLowerCase().includes(label);
    })
  );
}

function timeOf(date: string | undefined): number {
  return Date.parse(date ?? '');
}

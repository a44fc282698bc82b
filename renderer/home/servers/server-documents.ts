/*
 * Checks documents of unknown shape field by field and builds typed lists and details from them.
 * The small helpers at the end turn a wrong value into undefined, an empty object or list, or a
 * fallback number, so nested fields can be read without checks in between. A list loses the
 * servers that lack something essential, whereas a detail is returned in any case, with gaps.
 */
import { isContentPlatform } from '../../../bridge/content-platforms.ts';
import type {
  ServerBanner,
  ServerDetail,
  ServerEntry,
  ServerList,
  ServerModpack,
} from '../../../bridge/records/servers.ts';
import { uniqueBy } from '../../../bridge/unique-by.ts';
import { UNRANKED } from './server-facts.ts';

/**
 * Brings the service's documents, where any field may be missing or wrong, into the shape that the
 * screens rely on. Servers without an id, name, address, versions or player count are left out.
 */
export function readServerList(document: unknown): ServerList {
  const { servers, total_players, total_servers, generated_at } = fieldsOf(document);
  // `flatMap` drops the empty array that stands for a rejected entry.
  const listed = listOf(servers).flatMap((entry) => readServer(entry) ?? []);
  return {
    servers: uniqueBy(listed, ({ id }) => id),
    total_players: numberOr(0, total_players),
    total_servers: numberOr(listed.length, total_servers),
    generated_at: textOf(generated_at) ?? '',
  };
}

export function readServerDetail(document: unknown): ServerDetail {
  const fields = fieldsOf(document);
  const { online, social, links } = fields;
  // An undefined `online` means that the state is unknown, which differs from false.
  return {
    online: typeof online === 'boolean' ? online : undefined,
    favicon: textOf(fields.favicon),
    description: textOf(fields.description),
    bannerImage: readBanner(fields.bannerImage),
    coverUrl: textOf(fields.coverUrl),
    modpack: readModpack(fields.modpack),
    social: { youtubeEmbedUrl: textOf(fieldsOf(social).youtubeEmbedUrl) },
    language: textOf(fields.language),
    createdAt: textOf(fields.createdAt),
    links: listOf(links).flatMap((link) => {
      // A link without an address is dropped; one without a label shows its address.
      const url = textOf(fieldsOf(link).url);
      return url ? { url, label: textOf(fieldsOf(link).label) ?? url } : [];
    }),
  };
}

function readServer(entry: unknown): ServerEntry | undefined {
  const fields = fieldsOf(entry);
  const { id, port } = fields;
  const players = fieldsOf(fields.players);
  const name = textOf(fields.name);
  const address = textOf(fields.address);
  const min = textOf(fieldsOf(fields.version).min);
  const max = textOf(fieldsOf(fields.version).max);
  if (typeof id !== 'number' || !Number.isInteger(id) || id <= 0) return undefined;
  // The count is checked by type, not truthiness, so a server with 0 players stays in the list.
  if (!name || !address || !min || !max || typeof players.online !== 'number') return undefined;
  // The fallbacks suit later steps: `UNRANKED` makes `rankOf` return undefined, and the largest
  // safe integer sorts a server last by position. Two such positions still differ by 0, where two
  // infinities would give NaN. Repeated tags are merged, so `commonTags` counts a server once per
  // tag.
  return {
    id,
    name,
    address,
    port: typeof port === 'number' ? port : undefined,
    favicon: textOf(fields.favicon),
    bannerImage: readBanner(fields.bannerImage),
    motd: textOf(fields.motd),
    tags: [...new Set(listOf(fields.tags).flatMap((tag) => textOf(tag) ?? []))],
    version: { min, max },
    players: { online: players.online, max: numberOr(0, players.max) },
    featured: fields.featured === true,
    ranking: numberOr(UNRANKED, fields.ranking),
    position: numberOr(Number.MAX_SAFE_INTEGER, fields.position),
    pro: fields.pro === true,
    premium: typeof fields.premium === 'boolean' ? fields.premium : undefined,
    region: textOf(fields.region),
    country: textOf(fields.country),
    modpack: readModpack(fields.modpack),
  };
}

function readBanner(value: unknown): ServerBanner | undefined {
  const { url, isVideo } = fieldsOf(value);
  // The cast is needed because the check inside `textOf` doesn't narrow `url` itself.
  return textOf(url) ? { url: url as string, isVideo: isVideo === true } : undefined;
}

function readModpack(value: unknown): ServerModpack | undefined {
  const fields = fieldsOf(value);
  const { platform } = fields;
  const projectId = textOf(fields.projectId);
  const name = textOf(fields.name);
  // Platform and project id identify the modpack for matching and installing, so it is left out as
  // a whole if either is missing.
  if (!isContentPlatform(platform) || !projectId || !name) return undefined;
  const version = fieldsOf(fields.version);
  // Without an id the version is dropped, and `installAndJoin` then sends null as `versionId`.
  const id = textOf(version.id);
  return {
    platform,
    projectId,
    version: id ? { id, number: textOf(version.number) ?? '' } : undefined,
    name,
    iconUrl: textOf(fields.iconUrl),
    author: textOf(fields.author),
    projectUrl: textOf(fields.projectUrl),
  };
}

function fieldsOf(value: unknown): Record<string, unknown> {
  // `typeof null` is "object" as well, so null must be ruled out separately.
  return typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : {};
}

function listOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}

/** Returns undefined for an empty text too. */
function textOf(value: unknown): string | undefined {
  return typeof value === 'string' && value !== '' ? value : undefined;
}

function numberOr(fallback: number, value: unknown): number {
  // A 0 is kept, but a number written as text, such as "12", gives the fallback.
  return typeof value === 'number' ? value : fallback;
}

import type { ContentPlatform } from './content.ts';

/** The list of public servers, as the service publishes it; the back end doesn't check it. */
export interface ServerList {
  servers: ServerEntry[];
  total_players: number;
  total_servers: number;
  generated_at: string;
}

export interface ServerEntry {
  /** Positive and whole. */
  id: number;
  name: string;
  address: string;
  /** Absent and 0 mean 25565. */
  port?: number;
  favicon?: string;
  bannerImage?: ServerBanner;
  /** With the game's formatting codes. */
  motd?: string;
  tags: string[];
  /** Game versions, both inclusive. */
  version: { min: string; max: string };
  players: { online: number; max: number };
  featured: boolean;
  ranking: number;
  position: number;
  pro: boolean;
  /** False: players with offline accounts are welcome. */
  premium?: boolean;
  region?: string;
  country?: string;
  modpack?: ServerModpack;
}

export interface ServerBanner {
  url: string;
  isVideo: boolean;
}

/** The modpack that players of a server need. */
export interface ServerModpack {
  platform: ContentPlatform;
  projectId: string;
  version?: { id: string; number: string };
  name: string;
  iconUrl?: string;
  author?: string;
  /** Only in a server's details. */
  projectUrl?: string;
}

export interface ServerDetail {
  online?: boolean;
  favicon?: string;
  /** Markdown. */
  description?: string;
  bannerImage?: ServerBanner;
  coverUrl?: string;
  modpack?: ServerModpack;
  social?: { youtubeEmbedUrl?: string };
  language?: string;
  createdAt?: string;
  links: { url: string; label: string }[];
}

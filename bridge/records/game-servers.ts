import type { ContentPlatform } from './content.ts';

/** A server that the player saved in the game. */
export interface SavedServerEntry {
  /** Position in the game's own list, hidden entries included. */
  index: number;
  name: string;
  address: string;
  iconDataUrl?: string;
  acceptTextures?: boolean;
}

/** What a server tells about itself. */
export interface ServerPingStatus {
  /** Plain text or a chat component, as the server sent it. */
  description?: unknown;
  players?: { online: number; max: number; sample: { id: string; name: string }[] };
  version?: { name: string; protocol: number };
  /** A data URL. */
  favicon?: string;
  /** In milliseconds. Absent for old servers, where it can't be measured. */
  ping?: number;
}

/** The modpack that a server asks its players to use. */
export interface ServerModpackRequest {
  platform: ContentPlatform;
  projectId: string;
  /** Without an id, the newest version is installed. */
  versionId?: string | null;
  name?: string;
  iconUrl?: string;
}

export type ServerModpackResult =
  | { instanceId: string; reason: null; message: null }
  | {
      instanceId: null;
      reason: 'fetch-failed' | 'version-unavailable' | 'no-download';
      message: string;
    };

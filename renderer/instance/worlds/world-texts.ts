import type { WorldGameMode, WorldInfo } from '../../../bridge/records/worlds.ts';
import { stripFormattingCodes } from '../../base/formats/formatting-codes.ts';
import { m, type Message } from '../../messages/messages.ts';

const GAME_MODES: Readonly<Record<WorldGameMode, Message>> = {
  survival: m.worlds_gamemode_survival,
  creative: m.worlds_gamemode_creative,
  adventure: m.worlds_gamemode_adventure,
  spectator: m.worlds_gamemode_spectator,
};

/** As the player named it, without the codes for colours. */
export function displayNameOf({ levelName, folderName }: WorldInfo): string {
  return stripFormattingCodes(levelName || folderName);
}

/** In milliseconds since 1970. If unknown, this is when the world's folder was last changed. */
export function lastPlayedOf({ lastPlayedMs, modifiedAt }: WorldInfo): number {
  return lastPlayedMs || Date.parse(modifiedAt);
}

export function gameModeLabel({ gameMode }: WorldInfo): string {
  return GAME_MODES[gameMode]();
}

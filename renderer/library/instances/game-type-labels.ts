/*
 * Turns a game type's id into its label and tells which types have no loader; unknown ids read as
 * custom.
 */
import { getGameType } from '../../../bridge/game-types.ts';
import { m } from '../../messages/messages.ts';

export function getGameTypeLabel(gameType: string): string {
  if (gameType === 'custom') return m.game_type_custom();
  return getGameType(gameType)?.name ?? m.game_type_custom();
}

export function isLoaderlessGameType(gameType: string): boolean {
  return gameType === 'vanilla' || gameType === 'custom';
}

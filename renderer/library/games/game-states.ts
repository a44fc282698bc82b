/*
 * Gives each state of a game session its words and text colour, and tells which states count as
 * active. Labels are kept as functions and called on request, so the words are looked up at the
 * time of use.
 */
import type { GameSessionState } from '../../../bridge/records/game.ts';
import { m, type Message } from '../../messages/messages.ts';

const LOOKS: Record<GameSessionState, { label: Message; color: string }> = {
  idle: { label: m.console_state_idle, color: 'text-muted' },
  scanning: { label: m.game_phase_scanning_mods, color: 'text-warning' },
  preparing: { label: m.download_phase_preparing, color: 'text-warning' },
  launching: { label: m.instance_launching, color: 'text-warning' },
  running: { label: m.game_card_running, color: 'text-success' },
  stopped: { label: m.console_state_stopped, color: 'text-muted' },
  crashed: { label: m.console_state_crashed, color: 'text-danger' },
};

/** True from the first preparation until the game has ended. */
export function isActiveState(state: GameSessionState | undefined): boolean {
  // No state at all, as for a game without a record, counts as inactive, like `idle`, `stopped`
  // and `crashed`.
  return (
    state === 'scanning' || state === 'preparing' || state === 'launching' || state === 'running'
  );
}

export function gameStateLabel(state: GameSessionState): string {
  return LOOKS[state].label();
}

export function gameStateColorClass(state: GameSessionState): string {
  return LOOKS[state].color;
}

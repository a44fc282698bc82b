/*
 * Holds the state and output of each instance's last launch in memory. A start replaces the
 * earlier session, output is then added to its lines, and the end replaces everything except those
 * lines. Readers get a copy of the lines, so theirs don't change while the game goes on writing.
 */
import { appendLogLines } from '../../../bridge/game-log.ts';
import type { GameSession, GameSessionState } from '../../../bridge/records/game.ts';

export type SessionEnd = Pick<GameSession, 'exitCode' | 'crashHint' | 'findings'> & {
  state: GameSessionState;
};

/** The last launch of each instance with its output, until the next one or until it is cleared. */
export class GameSessionLog {
  readonly #sessions = new Map<string, GameSession>();

  start(instanceId: string): void {
    this.#sessions.set(instanceId, { state: 'launching', lines: [] });
  }

  append(instanceId: string, line: string): void {
    const lines = this.#sessions.get(instanceId)?.lines;
    // Output that arrives after the session was cleared is dropped.
    if (lines) appendLogLines(lines, [line]);
  }

  finish(instanceId: string, end: SessionEnd): void {
    // An end is recorded even if the session was cleared meanwhile, then without lines.
    const lines = this.#sessions.get(instanceId)?.lines ?? [];
    this.#sessions.set(instanceId, { ...end, lines });
  }

  getSession(instanceId: string): GameSession | undefined {
    const session = this.#sessions.get(instanceId);
    return session && { ...session, lines: this.getLines(instanceId) };
  }

  getState(instanceId: string): GameSessionState | undefined {
    return this.#sessions.get(instanceId)?.state;
  }

  getLines(instanceId: string): string[] {
    return this.#sessions.get(instanceId)?.lines.slice() ?? [];
  }

  clear(instanceId: string): void {
    this.#sessions.delete(instanceId);
  }
}

import { spawn } from 'node:child_process';
import { once } from 'node:events';
import path from 'node:path';

/** Locks a world as a game on Linux does while it is open. Returns the function that unlocks it. */
export async function openWorld(worldDir: string): Promise<() => Promise<void>> {
  const lock = path.join(worldDir, 'session.lock');
  const game = spawn('flock', ['--no-fork', lock, 'sh', '-c', 'echo open; exec sleep 60']);
  await once(game.stdout, 'data');
  return async () => {
    game.kill();
    await once(game, 'close');
  };
}

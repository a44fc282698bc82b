import { execFileSync } from 'node:child_process';

/**
 * Returns the first of the languages that the player has chosen for this Mac, such as "tr-TR".
 * Node.js knows only that of the environment, which has none unless Terminal started the program.
 */
export function macLanguage(): string | undefined {
  try {
    const list = execFileSync('defaults', ['read', '-g', 'AppleLanguages'], {
      encoding: 'utf8',
      stdio: ['ignore', 'pipe', 'ignore'],
    });
    return /[\w-]+/.exec(list)?.[0];
  } catch {
    // The player has never chosen one.
    return undefined;
  }
}

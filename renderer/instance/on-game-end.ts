import { api } from '../base/api.ts';

/** Calls back whenever the instance's game has ended. Returns the function that stops listening. */
export function onGameEnd(instanceId: string, callback: () => void): () => void {
  return api.game.onStateChange((change) => {
    const hasEnded = change.state === 'stopped' || change.state === 'crashed';
    if (hasEnded && change.instanceId === instanceId) callback();
  });
}

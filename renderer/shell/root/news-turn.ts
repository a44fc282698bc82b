/** Events of games, installations and friends are told once: by the page with this lock. */
const LOCK = 'news';

const untilStolen = () => new Promise<never>(() => {});

/** For the main window, which comes before all others. It holds the lock until its page is gone. */
export function takeNewsTurn(): void {
  navigator.locks?.request(LOCK, { steal: true }, untilStolen).catch(() => {});
}

/** For other windows: one of them follows the news whenever the main window is hidden. */
export async function followNewsInTurn(): Promise<never> {
  for (;;) {
    let isOurs = true;
    let stop = () => {};
    const turn = navigator.locks.request(LOCK, async () => {
      const { followNews } = await import('./follow-news.ts');
      if (isOurs) stop = followNews();
      return untilStolen();
    });
    await turn.catch((error: unknown) => console.debug('The news are followed elsewhere:', error));
    isOurs = false;
    stop();
  }
}

/** While several windows are open, only the one that holds this lock notifies the player. */
const LOCK = 'news';

const untilStolen = () => new Promise<never>(() => {});

/** Makes the main window the only one that notifies the player, until its page is closed. */
export function takeNewsTurn(): void {
  navigator.locks?.request(LOCK, { steal: true }, untilStolen).catch(() => {});
}

/** For other windows: while the main window's page is closed, one of them notifies the player. */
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

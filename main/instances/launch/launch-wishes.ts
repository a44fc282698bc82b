/**
 * The order in which the player has asked for games. While one game is still being installed, the
 * player may have gone on to another.
 */
export class LaunchWishes {
  readonly #getActiveInstances: () => string[];
  /** Each request to start a game (a "wish") gets the next number. This is the latest number. */
  #last = 0;
  /** The number of the wish for each instance, until its game is launched. */
  readonly #waiting = new Map<string, number>();
  readonly #launched = new Map<string, number>();

  constructor(getActiveInstances: () => string[]) {
    this.#getActiveInstances = getActiveInstances;
  }

  /** Notes that the game is to start once it is installed. Returns the wish's number. */
  wait(instanceId: string): number {
    this.#waiting.set(instanceId, ++this.#last);
    return this.#last;
  }

  /** Called when the game is not to start after all, such as after a failed installation. */
  drop(instanceId: string): void {
    this.#waiting.delete(instanceId);
  }

  launch(instanceId: string): void {
    this.#launched.set(instanceId, this.#waiting.get(instanceId) ?? ++this.#last);
    this.#waiting.delete(instanceId);
  }

  isLast(wish: number): boolean {
    return wish === this.#last;
  }

  /** Whether another game, which the player asked for later, is already running or starting. */
  isOvertaken(wish: number): boolean {
    return this.#getActiveInstances().some((id) => (this.#launched.get(id) ?? 0) > wish);
  }
}

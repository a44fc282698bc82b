/**
 * The order in which the player has asked for games. While one game is still being installed, the
 * player may have gone on to another.
 */
export class LaunchWishes {
  readonly #getActiveInstances: () => string[];
  /** The number of the player's last wish for a game. Earlier wishes have lower numbers. */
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

  /** The game is not to start any more. */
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

  /** Whether a game that the player asked for after this wish is already running or starting. */
  isOvertaken(wish: number): boolean {
    return this.#getActiveInstances().some((id) => (this.#launched.get(id) ?? 0) > wish);
  }
}

/** One crash, as its dialog shows it. */
export interface CrashDialogData {
  instanceId: string;
  instanceName: string;
  /** Of the crash report in the instance's folder; absent when the game wrote none. */
  filename?: string;
  /** What the game was doing. */
  description?: string;
  /** The report's first exception. */
  error?: string;
  exitCode?: number;
}

class CrashDialogStore {
  #isOpen = $state(false);
  #data = $state.raw<CrashDialogData | null>(null);

  get isOpen(): boolean {
    return this.#isOpen;
  }

  /** Stays after closing, so that the dialog doesn't change while it fades. */
  get data(): CrashDialogData | null {
    return this.#data;
  }

  /** Replaces a crash on screen. */
  show(data: CrashDialogData): void {
    this.#data = data;
    this.#isOpen = true;
  }

  close(): void {
    this.#isOpen = false;
  }
}

export const crashDialogStore = new CrashDialogStore();

const DEFAULT_TOAST_DURATION_MS = 6000;
/** For toasts that take a while to read, such as instructions. */
export const LONG_TOAST_DURATION_MS = 20_000;

export type ToastIcon = 'check' | 'alert-triangle' | 'user-plus' | 'user-round' | 'gamepad-2';

/** A short notice that goes away by itself. */
export interface Toast {
  id: string;
  icon?: ToastIcon;
  /** "info" when left out. */
  tone?: 'info' | 'success' | 'error';
  title: string;
  body?: string;
  actions?: ToastAction[];
  /** Infinity keeps the toast until it is dismissed. */
  durationMs: number;
}

export interface ToastAction {
  /** Must be unique among the toast's actions. */
  label: string;
  primary?: boolean;
  /** The toast stays open after a click. Dismiss it here if it should close. */
  onClick: () => void;
}

export type NewToast = Omit<Toast, 'id' | 'durationMs'> & { durationMs?: number };

/** The notices on screen, the newest last. */
class ToastStore {
  #items = $state.raw<readonly Toast[]>([]);
  #timers = new Map<string, ReturnType<typeof setTimeout>>();

  get items(): readonly Toast[] {
    return this.#items;
  }

  /** Returns the id by which the toast can be changed or dismissed. */
  push(toast: NewToast): string {
    const id = crypto.randomUUID();
    const { durationMs = DEFAULT_TOAST_DURATION_MS } = toast;
    this.#items = [...this.#items, { ...toast, id, durationMs }];
    if (Number.isFinite(durationMs)) {
      this.#timers.set(
        id,
        setTimeout(() => this.dismiss(id), durationMs),
      );
    }
    return id;
  }

  /** Leaves the toast's place and remaining time as they are. */
  update(id: string, changes: Partial<Omit<Toast, 'id' | 'durationMs'>>): void {
    this.#items = this.#items.map((toast) => (toast.id === id ? { ...toast, ...changes } : toast));
  }

  dismiss(id: string): void {
    clearTimeout(this.#timers.get(id));
    this.#timers.delete(id);
    this.#items = this.#items.filter((toast) => toast.id !== id);
  }
}

export const toastStore = new ToastStore();

/** Tells the player that something worked. */
export function toastDone(title: string, body?: string): void {
  toastStore.push({ icon: 'check', tone: 'success', title, body });
}

/** Tells the player that something failed. Returns the toast's id. */
export function toastFailure(title: string, body?: string, durationMs?: number): string {
  return toastStore.push({ icon: 'alert-triangle', tone: 'error', title, body, durationMs });
}

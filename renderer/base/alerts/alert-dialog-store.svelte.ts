import type { LucideIcon } from '@lucide/svelte';

export interface AlertOptions {
  title: string;
  message: string;
  /** "info" when left out. */
  type?: 'info' | 'error' | 'success' | 'warning';
  wide?: boolean;
  /** A further button. The alert closes before `onClick` runs, so `onClick` can show a new one. */
  action?: { label: string; onClick: () => void };
  /** Replaces the icon of the alert's type. */
  icon?: LucideIcon;
  /** A report or a list that the user may want to copy. */
  details?: string;
  /** Runs once, however the alert is closed. */
  onClose?: () => void;
}

const CLOSED: AlertOptions = { title: '', message: '' };

/** The one alert of the window. A new one replaces the one on screen. */
class AlertDialogStore {
  #isOpen = $state(false);
  #shown = $state.raw(CLOSED);

  get isOpen(): boolean {
    return this.#isOpen;
  }

  get title(): string {
    return this.#shown.title;
  }

  get message(): string {
    return this.#shown.message;
  }

  get type(): NonNullable<AlertOptions['type']> {
    return this.#shown.type ?? 'info';
  }

  get wide(): boolean {
    return this.#shown.wide ?? false;
  }

  get action(): AlertOptions['action'] {
    return this.#shown.action;
  }

  get icon(): AlertOptions['icon'] {
    return this.#shown.icon;
  }

  get details(): string | undefined {
    return this.#shown.details;
  }

  show(options: AlertOptions): void {
    this.#shown = options;
    this.#isOpen = true;
  }

  /** What was shown stays, so that the closing alert doesn't change while it fades. */
  close(): void {
    this.#isOpen = false;
    const { onClose } = this.#shown;
    this.#shown = { ...this.#shown, onClose: undefined };
    onClose?.();
  }
}

export const alertDialogStore = new AlertDialogStore();

export function showAlert(options: AlertOptions): void {
  alertDialogStore.show(options);
}

import type { UpdaterStatus } from '../../../bridge/records/updater.ts';
import { m } from '../../messages/messages.ts';
import { toastStore } from '../toasts/toast-store.svelte.ts';

interface Choices {
  restart: () => unknown;
  postpone: () => unknown;
}

/** Counts down to the restart that installs an update, and lets the user have a say. */
export class RestartToast {
  readonly #choices: Choices;
  #toastId: string | undefined;
  #timer: ReturnType<typeof setInterval> | undefined;

  constructor(choices: Choices) {
    this.#choices = choices;
  }

  follow({ autoRestartAt, latestVersion }: UpdaterStatus): void {
    if (autoRestartAt === null) {
      this.dismiss();
      return;
    }
    if (this.#toastId !== undefined) return;

    const body = () =>
      m.updater_auto_restart_body({
        version: latestVersion ?? '',
        seconds: Math.max(0, Math.ceil((autoRestartAt - Date.now()) / 1000)),
      });
    const id = toastStore.push({
      icon: 'alert-triangle',
      title: m.updater_auto_restart_title(),
      body: body(),
      actions: [
        { label: m.updater_restart_now(), primary: true, onClick: this.#choices.restart },
        { label: m.updater_not_now(), onClick: this.#choices.postpone },
      ],
      durationMs: Number.POSITIVE_INFINITY,
    });
    this.#toastId = id;
    this.#timer = setInterval(() => toastStore.update(id, { body: body() }), 1000);
  }

  dismiss(): void {
    clearInterval(this.#timer);
    if (this.#toastId !== undefined) toastStore.dismiss(this.#toastId);
    this.#toastId = undefined;
  }
}

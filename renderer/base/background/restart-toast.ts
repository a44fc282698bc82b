import type { UpdaterStatus } from '../../../bridge/records/updater.ts';
import { m } from '../../messages/messages.ts';
import { isAnythingToLose, onLayerOpened } from '../controls/layers.ts';
import { toastStore } from '../toasts/toast-store.svelte.ts';

interface Choices {
  restart: () => unknown;
  postpone: () => unknown;
}

/**
 * Counts down to the restart that installs an update. The user can put the restart off. An open
 * dialog puts it off, too, so that nothing in the dialog is lost, such as an unread error message.
 */
export class RestartToast {
  readonly #choices: Choices;
  #toastId: string | undefined;
  #timer: ReturnType<typeof setInterval> | undefined;
  #stopListening: (() => void) | undefined;

  constructor(choices: Choices) {
    this.#choices = choices;
  }

  follow({ autoRestartAt, latestVersion, lockState }: UpdaterStatus): void {
    if (autoRestartAt === null) {
      this.dismiss();
      return;
    }
    if (this.#toastId !== undefined) return;
    // A required update isn't put off: without it the program can't be used.
    const isInTheWay = (): boolean => !lockState.locked && isAnythingToLose();
    if (isInTheWay()) {
      this.#choices.postpone();
      return;
    }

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
    this.#stopListening = onLayerOpened(() => {
      if (isInTheWay()) this.#choices.postpone();
    });
  }

  dismiss(): void {
    clearInterval(this.#timer);
    this.#stopListening?.();
    this.#stopListening = undefined;
    if (this.#toastId !== undefined) toastStore.dismiss(this.#toastId);
    this.#toastId = undefined;
  }
}

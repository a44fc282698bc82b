/*
 * Shows notices through the desktop's notification service on D-Bus and runs a notice's callback
 * when the user clicks it. `start` asks what the service can do and listens for its signals before
 * it hands out the notifier. The service's number for a notice links the two halves: `show` stores
 * the callback under it, and the signals look it up or drop it.
 */
import { createLogger } from '../../base/log.ts';
import { escapeMarkup } from '../../base/markup.ts';
import type { Notice } from '../platform.ts';
import { Variant } from './dbus-wire.ts';
import type { DBus } from './dbus.ts';
import { ENTRY_NAME } from './desktop-entry.ts';

const log = createLogger('Notifications');

const SERVER = {
  destination: 'org.freedesktop.Notifications',
  path: '/org/freedesktop/Notifications',
  interface: 'org.freedesktop.Notifications',
} as const;

export class LinuxNotifier {
  readonly #bus: DBus;
  readonly #hasMarkup: boolean;
  readonly #clicks = new Map<number, () => void>();

  /** Fails when this desktop shows no notices. */
  static async start(bus: DBus): Promise<LinuxNotifier> {
    const [abilities] = await bus.call({ ...SERVER, member: 'GetCapabilities' });
    const notifier = new LinuxNotifier(bus, (abilities as string[]).includes('body-markup'));
    const { interface: name, path } = SERVER;
    // A number without a stored callback is ignored, such as that of a notice without `onClick`.
    await bus.onSignal({ path, interface: name, member: 'ActionInvoked' }, ([id]) =>
      notifier.#clicks.get(id as number)?.(),
    );
    await bus.onSignal({ path, interface: name, member: 'NotificationClosed' }, ([id]) =>
      notifier.#clicks.delete(id as number),
    );
    return notifier;
  }

  private constructor(bus: DBus, hasMarkup: boolean) {
    this.#bus = bus;
    this.#hasMarkup = hasMarkup;
  }

  async show({ title, body, silent, icon = '', onClick }: Notice): Promise<void> {
    // A service without markup would show the escapes literally, "&amp;" instead of "&".
    const text = this.#hasMarkup ? escapeMarkup(body) : body;
    const hints = {
      'desktop-entry': new Variant('s', ENTRY_NAME),
      'suppress-sound': new Variant('b', silent),
    };
    // The 0 replaces no earlier notice, and -1 leaves the display time to the service. The action
    // named "default" stands for a click on the notice itself.
    const [id] = await this.#bus.call({
      ...SERVER,
      member: 'Notify',
      signature: 'susssasa{sv}i',
      args: ['Tarnwick', 0, icon, title, text, onClick ? ['default', 'Open'] : [], hints, -1],
    });
    if (onClick) this.#clicks.set(id as number, onClick);
    log.debug(`Shown as notice ${String(id)}`);
  }
}

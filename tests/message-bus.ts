import { spawn, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { DBus } from '../main/platform/linux/dbus.ts';
import { findProgram } from './programs.js';

const DAEMON = findProgram('dbus-daemon');

/** Whether tests can start a `MessageBus`: not every machine has `dbus-daemon`. */
export const hasMessageBus = DAEMON !== undefined;

/** A private D-Bus session bus, on which tests can stand in for the desktop's services. */
export class MessageBus {
  /** Environment variables that make a program use this bus. */
  readonly env: { DBUS_SESSION_BUS_ADDRESS: string };
  readonly #daemon: ChildProcess;
  readonly #open: DBus[] = [];

  private constructor(daemon: ChildProcess, address: string) {
    this.#daemon = daemon;
    this.env = { DBUS_SESSION_BUS_ADDRESS: address };
  }

  static async start(): Promise<MessageBus> {
    const daemon = spawn(DAEMON!, ['--session', '--nofork', '--print-address']);
    const [address] = (await once(daemon.stdout, 'data')) as [Buffer];
    return new MessageBus(daemon, String(address).trim());
  }

  /** Opens a connection. With a well-known name, it can stand for one of the desktop's services. */
  async connect(name?: string): Promise<DBus> {
    const connection = await DBus.connect(this.env);
    this.#open.push(connection);
    if (name) await connection.callBus('RequestName', 'su', [name, 0]);
    return connection;
  }

  stop(): void {
    for (const connection of this.#open) connection.close();
    this.#daemon.kill();
  }
}

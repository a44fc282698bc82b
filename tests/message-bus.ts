import { spawn, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { DBus } from '../main/platform/linux/dbus.ts';
import { findProgram } from './programs.js';

const DAEMON = findProgram('dbus-daemon');

/** Not every machine has one. */
export const hasMessageBus = DAEMON !== undefined;

/** A message bus as a desktop's session has one, for tests that play the desktop's services. */
export class MessageBus {
  /** Leads a program here. */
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

  /** A connection that owns a well-known name, as the desktop's services do. */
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

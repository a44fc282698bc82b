import { spawn, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { findProgram } from '../programs.js';

const PROGRAM = findProgram('Xvfb');

/** Whether tests can start a `Screen`: not every machine has Xvfb. */
export const hasScreen = PROGRAM !== undefined;

/** A virtual screen, for tests in which the program must open real windows. */
export class Screen {
  /** Environment variables that open a program's windows on this screen. */
  readonly env: { DISPLAY: string; TARNWICK_HEADLESS: '' };
  readonly #process: ChildProcess;

  private constructor(process: ChildProcess, number: string) {
    this.#process = process;
    this.env = { DISPLAY: `:${number}`, TARNWICK_HEADLESS: '' };
  }

  static async start(): Promise<Screen> {
    const process = spawn(PROGRAM!, ['-displayfd', '1', '-nolisten', 'tcp']);
    const [number] = (await once(process.stdout, 'data')) as [Buffer];
    return new Screen(process, String(number).trim());
  }

  stop(): void {
    this.#process.kill();
  }
}

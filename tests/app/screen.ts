import { spawn, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { findProgram } from '../programs.js';

const PROGRAM = findProgram('Xvfb');

/** Not every machine has a program that makes one. */
export const hasScreen = PROGRAM !== undefined;

/** A virtual screen, for what the program doesn't do when it is headless. */
export class Screen {
  /** Opens a program's windows here. */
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

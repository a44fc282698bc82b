import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { realpathSync } from 'node:fs';
import path from 'node:path';
import { signedExitCode } from '../../base/exit-code.ts';
import { commandForSystem, withoutJavaOptions } from '../../gamefiles/java/java-command.ts';
import { throwIfCancelled } from '../install/install-job.ts';

export interface JavaProgram {
  /** The Java executable. */
  java: string;
  classPath: string[];
  mainClass: string;
  args: string[];
  /** The working folder; the launcher's own when absent. */
  folder?: string;
  /** How much is kept of each output. */
  outputBytes: number;
  signal: AbortSignal;
}

export interface ProgramEnd {
  /** Null when the program was killed. */
  code: number | null;
  stdout: string;
  stderr: string;
}

/** Runs an installer's program to its end. If the installation is cancelled, kills it and fails. */
export async function runJavaProgram(program: JavaProgram): Promise<ProgramEnd> {
  const { java, classPath, mainClass, args, folder, outputBytes, signal } = program;
  const command = await commandForSystem(
    {
      executable: java,
      args: ['-cp', classPath.join(path.delimiter), mainClass, ...args],
      env: withoutJavaOptions(process.env, { keepProxy: true }),
    },
    folder ?? path.dirname(java),
  );
  throwIfCancelled(signal);
  const child = spawn(command.executable, command.args, {
    ...(folder !== undefined && { cwd: folder }),
    env: command.env,
    stdio: ['ignore', 'pipe', 'pipe'],
    windowsHide: true,
  });
  const stdout = boundedOutput(outputBytes);
  const stderr = boundedOutput(outputBytes);
  child.stdout.on('data', stdout.append);
  child.stderr.on('data', stderr.append);
  const kill = (): void => void child.kill('SIGKILL');
  signal.addEventListener('abort', kill);
  // The program ends with the launcher: nobody else could use its results.
  process.on('exit', kill);
  try {
    // Not "exit", after which more of its output may come.
    const [code] = (await once(child, 'close')) as [number | null];
    throwIfCancelled(signal);
    return { code: signedExitCode(code), stdout: stdout.value(), stderr: stderr.value() };
  } finally {
    signal.removeEventListener('abort', kill);
    process.off('exit', kill);
  }
}

/** For the log. */
export function outputsOf({ stdout, stderr }: ProgramEnd): string {
  return `stdout:\n${stdout}\nstderr:\n${stderr}`;
}

/** For the player: the errors that a failed program has printed, or else its other output. */
export function describeFailure(name: string, { code, stdout, stderr }: ProgramEnd): string {
  return `${name} exited with code ${code}.\n${stderr.trim() || stdout.trim()}`;
}

/** Keeps the beginning of an output, however much a program prints. */
export function boundedOutput(limit: number): {
  append: (chunk: Buffer) => void;
  value: () => string;
} {
  const kept: Buffer[] = [];
  let room = limit;
  let isCut = false;
  return {
    append(chunk) {
      isCut ||= chunk.length > room;
      if (room === 0) return;
      kept.push(chunk.subarray(0, room));
      room -= Math.min(room, chunk.length);
    },
    value() {
      const text = Buffer.concat(kept).toString('utf8');
      return isCut ? `${text}\n… [output truncated at ${limit} bytes]` : text;
    },
  };
}

/** Resolves symbolic links, which some programs of installers can't follow. */
export function realPath(file: string): string {
  try {
    return realpathSync.native(file);
  } catch {
    // Mostly there is no such file yet, and the program will make it.
    return file;
  }
}

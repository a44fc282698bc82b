import path from 'node:path';

/**
 * The file of a program that comes with Windows. A bare name would be looked for in the current
 * folder first, and not everybody's PATH is sound.
 */
export function windowsProgram(name: string, env: NodeJS.ProcessEnv = process.env): string {
  return path.win32.join(windowsFolder(env), name === 'explorer.exe' ? '' : 'System32', name);
}

export function windowsFolder(env: NodeJS.ProcessEnv = process.env): string {
  return env.WINDIR || env.SystemRoot || 'C:\\Windows';
}

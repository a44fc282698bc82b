import { readFile } from 'node:fs/promises';
import { platformInfo } from './platform-info.ts';

/**
 * Loads the library that scales pictures, late: it is large, and many starts never need it. Fails on
 * old processors without SSE4.2, where the library for Linux would end the process.
 */
export async function loadSharp(cpuInfo = '/proc/cpuinfo') {
  if (platformInfo.isLinux && process.arch === 'x64') {
    const processor = await readFile(cpuInfo, 'latin1').catch(() => '');
    if (processor && !processor.includes('sse4_2')) throw new Error('The processor has no SSE4.2');
  }
  return (await import('sharp')).default;
}

import { api } from '../api.ts';

const MAX_MEMORY_GIB = 4;
const MAX_PROCESSORS = 4;

/** Returns whether this machine is too weak for blur and translucency. */
export async function detectLowEndDevice(): Promise<boolean> {
  const { deviceMemory } = navigator as { deviceMemory?: number };
  if (deviceMemory !== undefined && deviceMemory <= MAX_MEMORY_GIB) return true;
  if (navigator.hardwareConcurrency <= MAX_PROCESSORS) return true;
  try {
    return (await api.app.getGpuStatus()).softwareRendering;
  } catch {
    // Nothing is known about the graphics card: it is assumed to work.
    return false;
  }
}

import koffi from 'koffi';
import type { Pointer } from './com.ts';

const kernel = koffi.load('kernel32.dll');
const openProcess = kernel.func(
  'void * __stdcall OpenProcess(uint32_t access, bool inherit, uint32_t id)',
);
const closeHandle = kernel.func('bool __stdcall CloseHandle(void *handle)');
const getTimes = kernel.func(
  'bool __stdcall GetProcessTimes(void *process, _Out_ uint64_t *start, _Out_ uint64_t *end, _Out_ uint64_t *kernel, _Out_ uint64_t *user)',
);

const ASK_ONLY = 0x1000;

/** Returns when a process was started, in units of 100 ns since 1601. Throws if it has ended. */
export function windowsProcessStart(pid: number): string {
  const handle = openProcess(ASK_ONLY, false, pid) as Pointer | null;
  if (!handle) throw new Error(`There is no process ${pid}`);
  try {
    const [start, end] = [[0], [0]] as [[number | bigint], [number | bigint]];
    const isKnown = getTimes(handle, start, end, [0], [0]) as boolean;
    // A process that has ended can still be opened while any program has a handle to it.
    if (!isKnown || BigInt(end[0]) !== 0n) throw new Error(`The process ${pid} has ended`);
    return String(start[0]);
  } finally {
    closeHandle(handle);
  }
}

import koffi from 'koffi';

const setAwareness = koffi
  .load('user32.dll')
  .func('void * __stdcall SetThreadDpiAwarenessContext(intptr_t context)');

/** By the scale of the screen that each window is on. */
const PER_MONITOR = -4;

/** Before a thread opens its first window: else Windows enlarges a blurred picture of it. */
export function openSharpWindows(): void {
  setAwareness(PER_MONITOR);
}

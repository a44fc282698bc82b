import koffi from 'koffi';

const setAwareness = koffi
  .load('user32.dll')
  .func('void * __stdcall SetThreadDpiAwarenessContext(intptr_t context)');

/** Windows are drawn at the scale of the screen that they are on. */
const PER_MONITOR = -4;

/** To be called before a thread opens its first window: else Windows enlarges it, which blurs it. */
export function openSharpWindows(): void {
  setAwareness(PER_MONITOR);
}

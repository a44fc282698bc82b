import koffi from 'koffi';

const allow = koffi
  .load('user32.dll')
  .func('bool __stdcall AllowSetForegroundWindow(uint32_t process)');

const ANY_PROCESS = 0xffffffff;

/**
 * Only the program that the user has just clicked on may bring a window to the front. This passes that
 * right on, for example to the browser that draws the windows.
 */
export function letOthersComeToFront(): void {
  allow(ANY_PROCESS);
}

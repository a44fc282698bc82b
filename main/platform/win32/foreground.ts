import koffi from 'koffi';

const user = koffi.load('user32.dll');
const allow = user.func('bool __stdcall AllowSetForegroundWindow(uint32_t process)');
const sendInput = user.func(
  'uint32_t __stdcall SendInput(uint32_t count, void *inputs, int inputSize)',
);

const ANY_PROCESS = 0xffffffff;
const INPUT_SIZE = 40;

/**
 * Only the program that the user has just clicked on may bring a window to the front. This passes that
 * right on, for example to the browser that draws the windows.
 */
export function letOthersComeToFront(): void {
  if (allow(ANY_PROCESS)) return;
  // Refused: the click was in a window of the browser. But a program that sends input counts as clicked
  // on, too. This input is a mouse that moves nowhere, which is all zeros.
  sendInput(1, Buffer.alloc(INPUT_SIZE), INPUT_SIZE);
  allow(ANY_PROCESS);
}

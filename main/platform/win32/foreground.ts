import koffi from 'koffi';

const user = koffi.load('user32.dll');
const allow = user.func('bool __stdcall AllowSetForegroundWindow(uint32_t process)');
const sendInput = user.func(
  'uint32_t __stdcall SendInput(uint32_t count, void *inputs, int inputSize)',
);

const ANY_PROCESS = 0xffffffff;
const INPUT_SIZE = 40;

/**
 * Lets other programs, such as the browser, bring their windows to the front. Otherwise Windows
 * allows that only to the program that the user has just clicked on.
 */
export function letOthersComeToFront(): void {
  if (allow(ANY_PROCESS)) return;
  // `allow` fails if the user last clicked on another program, such as the browser. A program that
  // sends input counts as clicked on, too. The zeros stand for a mouse that doesn't move.
  sendInput(1, Buffer.alloc(INPUT_SIZE), INPUT_SIZE);
  allow(ANY_PROCESS);
}

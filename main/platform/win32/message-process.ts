import koffi from 'koffi';
import { openSharpWindows } from './sharp-windows.ts';

// Shows a message. This blocks until the message is closed, so it runs in a process of its own. The
// process gets the title and the text as arguments.

const show = koffi
  .load('user32.dll')
  .func('int __stdcall MessageBoxW(void *owner, str16 text, str16 title, uint32_t kind)');

const ERROR_IN_FRONT = 0x10 | 0x10000;

const [title, text] = process.argv.slice(2);
openSharpWindows();
show(null, text, title, ERROR_IN_FRONT);

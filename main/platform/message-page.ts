/*
 * Builds the HTML of a small message window from its texts and button labels. The page and
 * `MESSAGE_SCRIPT` belong together but are separate: the page doesn't include the script, so
 * whoever shows it has to run the script once the buttons exist. A pressed button then shows up as
 * a number in the page's address.
 */
import { escapeMarkup } from '../base/markup.ts';
import type { Dialogs } from './platform.ts';

type MessageOptions = Parameters<Dialogs['message']>[0];

const MARKS: Record<MessageOptions['type'], string> = { info: 'i', warning: '!', error: '×' };

/** Makes the buttons of a message page lead to "#0", "#1" and so on, which tells what was pressed. */
export const MESSAGE_SCRIPT = `
  document.querySelectorAll('button').forEach((button, index) => {
    button.onclick = () => location.assign('#' + index);
  });
  document.querySelector('button').focus();
  addEventListener('keydown', ({ key }) => key === 'Escape' && close());
`;

/**
 * Every text is escaped, since it may contain "<" or "&". `type` goes in as it is because it is
 * one of the keys of `MARKS`; "info" has no colour rule of its own and keeps the grey of `.mark`.
 */
export function messagePage({ type, title, message, detail, buttons }: MessageOptions): string {
  // The order of the labels is the order of the numbers in the address: for "Yes" and "No", "#1"
  // means "No".
  const row = buttons.map((label) => `<button>${escapeMarkup(label)}</button>`).join('');
  return `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<title>${escapeMarkup(title)}</title>
<style>
  :root { color-scheme: dark; font: 14px/1.5 system-ui, sans-serif; background: #18181b; color: #f4f4f5; }
  body { display: flex; flex-direction: column; box-sizing: border-box; height: 100vh; margin: 0; padding: 20px; }
  main { display: flex; flex: 1; gap: 16px; overflow: auto; }
  .mark { flex: none; width: 36px; height: 36px; border-radius: 50%; font: 600 20px/36px system-ui;
    text-align: center; background: #3f3f46; }
  .warning { background: #b45309; }
  .error { background: #b91c1c; }
  h1 { margin: 0; font-size: 15px; }
  p { margin: 8px 0 0; color: #a1a1aa; white-space: pre-wrap; }
  nav { display: flex; justify-content: flex-end; gap: 8px; padding-top: 16px; }
  button { padding: 6px 18px; border: 0; border-radius: 8px; font: inherit; color: inherit; background: #3f3f46; }
  button:hover, button:focus { background: #52525b; outline: none; }
</style>
<main>
  <div class="mark ${type}">${MARKS[type]}</div>
  <div><h1>${escapeMarkup(message)}</h1>${detail ? `<p>${escapeMarkup(detail)}</p>` : ''}</div>
</main>
<nav>${row}</nav>
`;
}

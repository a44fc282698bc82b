/*
 * Shows the file dialogs and notices of macOS by running JavaScript with `osascript`. The scripts
 * are constant, and what varies reaches them as JSON in an argument, so a quote in a title or path
 * can't change the code. A file dialog prints its choice as a JSON array, which comes back parsed.
 */
import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { patternsOf, type ShowFileDialog } from '../file-dialogs.ts';
import type { Notice } from '../platform.ts';

/** Runs a script that finds its input as JSON in its first argument. */
async function runScript(script: string, input: object): Promise<string> {
  const { stdout } = await promisify(execFile)('osascript', [
    '-l',
    'JavaScript',
    '-e',
    `const app = Application.currentApplication(); app.includeStandardAdditions = true; ${script}`,
    JSON.stringify(input),
  ]);
  return stdout.trim();
}

/**
 * One path or several end up in one list, through `concat`. Error -128 means that the user has
 * cancelled, which gives an empty list; other errors make the command fail.
 */
const FILE_DIALOG = `
function run([input]) {
  const { kind, title, folder, name, types, multiple } = JSON.parse(input);
  const options = { withPrompt: title };
  if (folder) options.defaultLocation = Path(folder);
  if (kind === 'save' && name) options.defaultName = name;
  if (kind === 'files' && types.length > 0) options.ofType = types;
  if (kind !== 'save') options.multipleSelectionsAllowed = multiple;
  app.activate();
  try {
    let chosen;
    if (kind === 'folder') chosen = app.chooseFolder(options);
    else if (kind === 'save') chosen = app.chooseFileName(options);
    else chosen = app.chooseFile(options);
    return JSON.stringify([].concat(chosen).map(String));
  } catch (error) {
    if (error.errorNumber === -128) return '[]';
    throw error;
  }
}
`;

export const showMacFileDialog: ShowFileDialog = async ({ filters, ...request }) => {
  const patterns = filters.flatMap(patternsOf);
  // `*.png` becomes `png`. A single `*` empties the list, and the script then sets no limit.
  const types = patterns.includes('*') ? [] : patterns.map((pattern) => pattern.slice(2));
  return JSON.parse(await runScript(FILE_DIALOG, { ...request, types })) as string[];
};

const NOTICE = `
function run([input]) {
  const { title, body, silent } = JSON.parse(input);
  app.displayNotification(body, { withTitle: title, ...(silent ? {} : { soundName: 'default' }) });
}
`;

/** Ignores `onClick`: macOS doesn't tell a script when its notice is clicked. */
export async function notifyOnMac({ title, body, silent }: Notice): Promise<void> {
  await runScript(NOTICE, { title, body, silent });
}

import { m } from '../../messages/messages.ts';

interface Imported {
  count: number;
  total: number;
  /** The new names of files whose own names were in use already. */
  renamed: string;
}

/** How many files were copied into an instance, and which got new names. */
export function importedText({ count, total, renamed }: Imported): string {
  const text = m.files_imported_message({ count, total });
  return renamed ? `${text}\n${m.files_import_renamed({ names: renamed })}` : text;
}

import { m } from '../../messages/messages.ts';

interface Imported {
  count: number;
  total: number;
  /** The new names of those whose own were taken. */
  renamed: string;
}

/** What came of files that were copied into an instance. */
export function importedText({ count, total, renamed }: Imported): string {
  const text = m.files_imported_message({ count, total });
  return renamed ? `${text}\n${m.files_import_renamed({ names: renamed })}` : text;
}

/*
 * Picks the icon of a file from the ending of its name, and tells whether the file is switched
 * off. The table is written as groups of endings separated by spaces, and is flattened once, when
 * the module loads, into a map with one entry per ending. `fileIconFor` then needs a single
 * lookup, with `File` as the fallback. Endings in the table have to be lower case, because names
 * are lowered before the lookup.
 */
import type { LucideIcon } from '@lucide/svelte';
import File from '@lucide/svelte/icons/file';
import FileArchive from '@lucide/svelte/icons/file-archive';
import FileBox from '@lucide/svelte/icons/file-box';
import FileBraces from '@lucide/svelte/icons/file-braces';
import FileCode from '@lucide/svelte/icons/file-code';
import FileCog from '@lucide/svelte/icons/file-cog';
import FileDatabase from '@lucide/svelte/icons/file-database';
import FileImage from '@lucide/svelte/icons/file-image';
import FileKey from '@lucide/svelte/icons/file-key';
import FileLock from '@lucide/svelte/icons/file-lock';
import FileMusic from '@lucide/svelte/icons/file-music';
import FilePlay from '@lucide/svelte/icons/file-play';
import FileSpreadsheet from '@lucide/svelte/icons/file-spreadsheet';
import FileTerminal from '@lucide/svelte/icons/file-terminal';
import FileText from '@lucide/svelte/icons/file-text';
import { isSwitchedOff, pathWhen } from '../../../bridge/switched-off.ts';

/** From a file's ending to its icon. */
const FILE_ICON_GROUPS: ReadonlyMap<string, LucideIcon> = new Map(
  (
    [
      [FileImage, 'png jpg jpeg webp gif bmp ico tga svg'],
      [FileMusic, 'ogg mp3 wav flac m4a aac opus'],
      [FilePlay, 'mp4 mkv mov webm avi'],
      [FileArchive, 'jar zip 7z tar gz rar xz bz2 tgz'],
      [FileBraces, 'json json5 yaml yml toml xml'],
      [
        FileCode,
        'html htm css scss sass js mjs cjs ts tsx jsx py rs go java kt kts c cpp cc h hpp cs php rb ' +
          'swift dart lua groovy',
      ],
      [FileTerminal, 'sh bash zsh bat cmd ps1'],
      [FileCog, 'cfg conf ini properties env'],
      [FileText, 'txt log md rst rtf'],
      [FileSpreadsheet, 'csv tsv xls xlsx'],
      [FileKey, 'pem key crt cer p12 pfx'],
      [FileLock, 'lock'],
      [FileDatabase, 'dat dat_old nbt mca mcr schem schematic'],
      [FileBox, 'mcmeta'],
    ] as const
  ).flatMap(([icon, endings]) => endings.split(' ').map((ending) => [ending, icon] as const)),
);

export function fileIconFor(name: string): { icon: LucideIcon; disabled: boolean } {
  // The switched-off ending is taken off first, or it would hide the real one:
  // `config.JSON.disabled` is looked up as `json`.
  const plain = pathWhen(true, name).toLowerCase();
  const dot = plain.lastIndexOf('.');
  // The dot of `.gitignore` is at 0, so that name counts as having no ending. In `name.` nothing
  // follows the dot, which finds no icon either.
  const icon = dot > 0 ? FILE_ICON_GROUPS.get(plain.slice(dot + 1)) : undefined;
  return { icon: icon ?? File, disabled: isSwitchedOff(name) };
}

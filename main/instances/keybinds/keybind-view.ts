import type { KeybindView } from '../../../bridge/records/keybinds.ts';
import { KEYBIND_LABELS } from './keybind-labels.ts';
import {
  GAME_KEYS,
  type GameKey,
  type KeybindMatch,
  type KeybindProfile,
} from './keybind-profile.ts';
import { findOption, parseOption, setOptions, type OptionsDocument } from './options-document.ts';

const BINDING_PREFIX = 'key_';

/** The option in "options.txt" that holds the file's format. Versions before 1.9 don't write it. */
const FORMAT = 'version';
const FIRST_FORMAT_WITH_NAMES = 1444;
/** The format of version 1.13. */
const OLDEST_RELEASED_FORMAT_WITH_NAMES = 1519;

const KEYS_BY_LEGACY_CODE = new Map(
  Array.from(GAME_KEYS.values(), ({ legacyCode, name }) => [legacyCode, name]),
);

/** Returns what pages show. Without a match, the version's bindings are unknown. */
export function buildKeybindView(
  match: KeybindMatch | undefined,
  document: OptionsDocument,
): KeybindView {
  const labels = KEYBIND_LABELS;
  if (!match) {
    const keys = choosableKeys({ namedKeys: true });
    return { supported: false, categories: [], bindings: [], foreign: [], keys, labels };
  }
  const { profile, basedOn } = match;
  const namedKeys = holdsNamedKeys(document, profile);
  const current = readBindings(document, { namedKeys });
  const known = new Set([...profile.hidden, ...profile.bindings.map(({ id }) => id)]);
  return {
    supported: true,
    basedOn,
    categories: profile.categories,
    bindings: profile.bindings.map((binding) => ({
      ...binding,
      currentKey: current.get(binding.id) ?? binding.defaultKey,
    })),
    foreign: Array.from(current, ([id, currentKey]) => ({ id, currentKey })).filter(
      ({ id }) => !known.has(id),
    ),
    keys: choosableKeys({ namedKeys }),
    labels,
  };
}

/** Returns the new document, or the first key that the file can't hold. */
export function applyKeybindChanges(
  { profile }: KeybindMatch,
  document: OptionsDocument,
  changes: Record<string, string>,
): { document: OptionsDocument } | { unknownKey: string } {
  const namedKeys = holdsNamedKeys(document, profile);
  const values = new Map<string, string>();
  for (const [id, name] of Object.entries(changes)) {
    const key = GAME_KEYS.get(name);
    const value = namedKeys ? key?.name : key?.legacyCode;
    if (value === undefined) return { unknownKey: name };
    values.set(BINDING_PREFIX + id, String(value));
  }
  if (!namedKeys || findOption(document, FORMAT) !== undefined) {
    return { document: setOptions(document, values) };
  }
  const lines = [`${FORMAT}:${OLDEST_RELEASED_FORMAT_WITH_NAMES}`, ...document.lines];
  return { document: setOptions({ ...document, lines }, values) };
}

/**
 * Whether the file holds the names of keys, not their numbers. Changes must have the same form: new
 * versions of the game convert a file with numbers, but discard all of it if it also holds a name.
 */
function holdsNamedKeys(document: OptionsDocument, profile: KeybindProfile): boolean {
  if (!profile.namedKeys) return false;
  const format = findOption(document, FORMAT);
  if (format !== undefined) return Number(format) >= FIRST_FORMAT_WITH_NAMES;
  return !document.lines.some((line) => /^key_[^:]*:-?\d+$/.test(line));
}

/** The names of the keys that are set, by binding. */
function readBindings(
  { lines }: OptionsDocument,
  { namedKeys }: { namedKeys: boolean },
): Map<string, string> {
  const bindings = new Map<string, string>();
  for (const line of lines) {
    const [name = '', value = ''] = parseOption(line) ?? [];
    if (!name.startsWith(BINDING_PREFIX)) continue;
    bindings.set(name.slice(BINDING_PREFIX.length), namedKeys ? value : withNamedKey(value));
  }
  return bindings;
}

/** Replaces a key's number by its name. Forge may add a note after it, such as ":CONTROL". */
function withNamedKey(value: string): string {
  return value.replace(/^-?\d*(?=:|$)/, (code) => KEYS_BY_LEGACY_CODE.get(Number(code)) ?? code);
}

function choosableKeys({ namedKeys }: { namedKeys: boolean }): KeybindView['keys'] {
  const isChoosable = ({ legacyCode }: GameKey): boolean => namedKeys || legacyCode !== undefined;
  return [...GAME_KEYS.values()]
    .filter(isChoosable)
    .map(({ name, code, type }) => ({ name, code, type }));
}

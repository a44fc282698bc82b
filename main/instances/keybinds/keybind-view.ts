import type { KeybindView } from '../../../bridge/records/keybinds.ts';
import { KEYBIND_LABELS } from './keybind-labels.ts';
import { GAME_KEYS, type GameKey, type KeybindMatch } from './keybind-profile.ts';
import { parseOption, setOptions, type OptionsDocument } from './options-document.ts';

const BINDING_PREFIX = 'key_';

const KEYS_BY_LEGACY_CODE = new Map(
  Array.from(GAME_KEYS.values(), ({ legacyCode, name }) => [legacyCode, name]),
);

/** Without a match, what pages show of a version whose bindings nobody knows. */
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
  const current = readBindings(document, profile);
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
    keys: choosableKeys(profile),
    labels,
  };
}

/** Answers the new document, or the first key that this version of the game doesn't know. */
export function applyKeybindChanges(
  { profile: { namedKeys } }: KeybindMatch,
  document: OptionsDocument,
  changes: Record<string, string>,
): { document: OptionsDocument } | { unknownKey: string } {
  const values = new Map<string, string>();
  for (const [id, name] of Object.entries(changes)) {
    const key = GAME_KEYS.get(name);
    const value = namedKeys ? key?.name : key?.legacyCode;
    if (value === undefined) return { unknownKey: name };
    values.set(BINDING_PREFIX + id, String(value));
  }
  return { document: setOptions(document, values) };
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
    const key = namedKeys ? value : (KEYS_BY_LEGACY_CODE.get(Number(value)) ?? value);
    bindings.set(name.slice(BINDING_PREFIX.length), key);
  }
  return bindings;
}

function choosableKeys({ namedKeys }: { namedKeys: boolean }): KeybindView['keys'] {
  const isChoosable = ({ legacyCode }: GameKey): boolean => namedKeys || legacyCode !== undefined;
  return [...GAME_KEYS.values()]
    .filter(isChoosable)
    .map(({ name, code, type }) => ({ name, code, type }));
}

import type { GameType } from '../../../bridge/game-types.ts';
import { errorMessage } from '../../base/errors.ts';
import { readZipEntries } from '../../base/files/zip-read.ts';
import { createLogger } from '../../base/log.ts';
import { readFabricMod, readQuiltMod } from './mod-json.ts';
import type { ModInfo, ModMetadata } from './mod-metadata.ts';
import { readModsToml } from './mods-toml.ts';

const log = createLogger('Content');

const MANIFEST = 'META-INF/MANIFEST.MF';

type Loader = 'neoforge' | 'forge' | 'fabric' | 'quilt';

/** The files in which mods describe themselves, by loader. They are tried in this order. */
const MOD_FILES: readonly [loader: Loader, path: string][] = [
  ['neoforge', 'META-INF/neoforge.mods.toml'],
  ['forge', 'META-INF/mods.toml'],
  ['fabric', 'fabric.mod.json'],
  ['quilt', 'quilt.mod.json'],
];

/** A small jar can hold a description that would take minutes to read. */
const MAX_DESCRIPTION_BYTES = 1024 * 1024;

const FABRIC_FAMILY: readonly (GameType | undefined)[] = ['legacy-fabric', 'babric', 'ornithe'];

/**
 * Reads what a jar says of itself. If the jar is for several loaders, the description for the
 * instance's loader is tried first. Never fails; a jar that can't be read is "unknown".
 */
export async function readModMetadata(file: string, preferred?: GameType): Promise<ModMetadata> {
  try {
    const names = [MANIFEST, ...MOD_FILES.map(([, path]) => path)];
    const entries = await readZipEntries(file, names, { maxBytes: MAX_DESCRIPTION_BYTES });
    const manifest = readJarManifest(textIn(entries.get(MANIFEST)));
    for (const [loader, path] of byPreference(preferred)) {
      const text = textIn(entries.get(path));
      const metadata = text && readModFile(loader, text, { manifest, preferred });
      if (metadata) return { kind: 'mod', metadata };
    }
    const type = manifest.get('fmlmodtype')?.toUpperCase();
    return { kind: type === 'LIBRARY' || type === 'GAMELIBRARY' ? 'library' : 'unknown' };
  } catch (error) {
    log.debug(`Can't read what ${file} is:`, errorMessage(error));
    return { kind: 'unknown' };
  }
}

/** Decodes a text, and drops the byte order mark that some editors put in front. */
function textIn(entry: Uint8Array | undefined): string {
  return new TextDecoder().decode(entry);
}

function byPreference(preferred: GameType | undefined): readonly [Loader, string][] {
  const own = FABRIC_FAMILY.includes(preferred) ? 'fabric' : preferred;
  return MOD_FILES.toSorted(([a], [b]) => Number(b === own) - Number(a === own));
}

/** Undefined when the file names no mod. */
function readModFile(
  loader: Loader,
  text: string,
  context: { manifest: ReadonlyMap<string, string>; preferred: GameType | undefined },
): ModInfo | undefined {
  if (loader === 'fabric') return readFabricMod(text);
  if (loader === 'quilt') return readQuiltMod(text);
  return readModsToml(text, {
    jarVersion: context.manifest.get('implementation-version'),
    loader: loader === 'neoforge' ? 'neoforge' : undefined,
    likelyLoader: context.preferred === 'neoforge' ? 'neoforge' : 'forge',
  });
}

/** The attributes of the whole jar, by their names in lower case. */
function readJarManifest(text: string): Map<string, string> {
  const attributes = new Map<string, string>();
  let name: string | undefined;
  for (const line of text.split(/\r\n|\r|\n/)) {
    if (line === '') break;
    if (line.startsWith(' ')) {
      if (name !== undefined) attributes.set(name, attributes.get(name) + line.slice(1));
      continue;
    }
    const colon = line.indexOf(': ');
    name = colon < 0 ? undefined : line.slice(0, colon).toLowerCase();
    if (name !== undefined) attributes.set(name, line.slice(colon + 2));
  }
  return attributes;
}

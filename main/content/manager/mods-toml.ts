import { parse } from 'smol-toml';
import { listOf, recordOf, textOf, textsOf } from './mod-fields.ts';
import type { ModInfo } from './mod-metadata.ts';

type Forge = 'forge' | 'neoforge';

/** Reads "mods.toml" of Forge and NeoForge; undefined when it names no mod. */
export function readModsToml(
  text: string,
  {
    jarVersion,
    loader,
    likelyLoader,
  }: {
    /** The version in the jar's manifest, to which "mods.toml" may refer. */
    jarVersion: string | undefined;
    /** NeoForge for "neoforge.mods.toml". Undefined for "mods.toml", which both loaders read. */
    loader: Forge | undefined;
    /** The loader to assume for a mod that doesn't say which one it needs. */
    likelyLoader: Forge;
  },
): ModInfo | undefined {
  const document = parseToml(text);
  const [mod = {}, ...others] = listOf(document.mods).map(recordOf);
  const id = textOf(mod.modId);
  if (!id) return undefined;
  const version = textOf(mod.version) ?? '';
  return {
    id,
    name: textOf(mod.displayName) ?? id,
    version:
      jarVersion === undefined
        ? version
        : version.replaceAll('${file.jarVersion}', () => jarVersion),
    description: textOf(mod.description),
    authors: authorsOf(mod.authors) ?? authorsOf(document.authors) ?? [],
    homepage: textOf(mod.displayURL),
    iconPath: textOf(mod.logoFile) ?? textOf(document.logoFile),
    loader: loader ?? neededLoader(document.dependencies, id) ?? likelyLoader,
    additionalIds: others.flatMap(({ modId }) => textOf(modId) ?? []),
  };
}

function parseToml(text: string): Record<string, unknown> {
  try {
    return parse(text);
  } catch {
    // A broken file counts as empty: the mod may have another one that can be read.
    return {};
  }
}

/** Mods name their authors in a list, or in one text with commas. */
function authorsOf(authors: unknown): string[] | undefined {
  if (Array.isArray(authors)) return textsOf(authors);
  return textOf(authors)
    ?.split(',')
    .map((name) => name.trim())
    .filter(Boolean);
}

function neededLoader(dependencies: unknown, id: string): Forge | undefined {
  const byMod = recordOf(dependencies);
  const own = [dependencies, byMod[id], Object.values(byMod).filter(Array.isArray).flat()];
  const needed = listOf(own.find(Array.isArray)).map((dependency) =>
    textOf(recordOf(dependency).modId)?.toLowerCase(),
  );
  return needed.find((name) => name === 'neoforge' || name === 'forge');
}

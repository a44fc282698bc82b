import { listOf, recordOf, textOf, textsOf } from './mod-fields.ts';
import type { ModInfo } from './mod-metadata.ts';

/** Reads "fabric.mod.json"; undefined when it names no mod. */
export function readFabricMod(text: string): ModInfo | undefined {
  const mod = recordOf(parseLenientJson(text));
  const id = textOf(mod.id);
  if (!id) return undefined;
  return {
    id,
    name: textOf(mod.name) ?? id,
    version: textOf(mod.version) ?? '',
    description: textOf(mod.description),
    authors: listOf(mod.authors).flatMap(
      (author) => textOf(author) ?? textOf(recordOf(author).name) ?? [],
    ),
    homepage: textOf(recordOf(mod.contact).homepage),
    iconPath: iconPathOf(mod.icon),
    loader: 'fabric',
    additionalIds: textsOf(mod.provides),
  };
}

/** Reads "quilt.mod.json"; undefined when it names no mod or has another layout. */
export function readQuiltMod(text: string): ModInfo | undefined {
  const document = recordOf(parseLenientJson(text));
  const mod = recordOf(document.quilt_loader);
  const id = textOf(mod.id);
  if (document.schema_version !== 1 || !id) return undefined;
  const metadata = recordOf(mod.metadata);
  return {
    id,
    name: textOf(metadata.name) ?? id,
    version: textOf(mod.version) ?? '',
    description: textOf(metadata.description),
    authors: Object.keys(recordOf(metadata.contributors)),
    homepage: textOf(recordOf(metadata.contact).homepage),
    iconPath: iconPathOf(metadata.icon),
    loader: 'quilt',
    additionalIds: textsOf(mod.provides),
  };
}

/**
 * Also reads JSON with unescaped line breaks in its strings, as people write it. Undefined if
 * that fails, too.
 */
export function parseLenientJson(text: string): unknown {
  return parseJson(text) ?? parseJson(escapeControlCharacters(text));
}

/** `icon` is a path, or an object with a path for each size. */
function iconPathOf(icon: unknown): string | undefined {
  return textOf(icon) ?? textsOf(Object.values(recordOf(icon)))[0];
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    // The mod may have another file that can be read.
    return undefined;
  }
}

function escapeControlCharacters(json: string): string {
  // Without the last "?", a text that lacks its closing quote would be searched again and again.
  return json.replace(/"[^"\\]*(?:\\[^][^"\\]*)*"?/g, (literal) =>
    // oxlint-disable-next-line no-control-regex -- they are what is looked for
    literal.replace(/[\u0000-\u001f]/g, (character) => JSON.stringify(character).slice(1, -1)),
  );
}

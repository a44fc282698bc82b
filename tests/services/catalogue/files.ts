/*
 * Makes the content of a single catalogue file from its project and version plans, as a zip or jar
 * laid out for the project's type. contentFile chooses the layout and modJar writes the metadata
 * that mod loaders read. Nothing is cached here, so each call builds the archive anew, but equal
 * plans give equal bytes.
 */
import { readFileSync } from 'node:fs';
import path from 'node:path';
import { writeLevelDat } from '../../nbt.ts';
import { jar, zip, type Entries } from '../archives.ts';
import type { ProjectPlan, VersionPlan } from './plans.ts';

const ICONS = path.join(import.meta.dirname, '../../../resources/instance-icons');

/**
 * Gives undefined for a project without an icon, and throws if the named picture doesn't exist.
 */
export function iconOf({ icon }: ProjectPlan): Buffer | undefined {
  return icon && readFileSync(path.join(ICONS, `${icon}.png`));
}

export function filenameOf({ slug, type }: ProjectPlan, { number }: VersionPlan): string {
  return `${slug}-${number}.${type === 'mod' ? 'jar' : 'zip'}`;
}

/** Returns a small file that the game and the launcher can read. Modpacks are made by `Shelf`. */
export function contentFile(project: ProjectPlan, version: VersionPlan): Promise<Buffer> {
  const picture = iconOf(project);
  const pack: Entries = {
    'pack.mcmeta': JSON.stringify({ pack: { pack_format: 15, description: project.summary } }),
    ...(picture && { 'pack.png': picture }),
  };
  switch (project.type) {
    case 'resourcepack':
      return zip({ ...pack, 'assets/minecraft/texts/splashes.txt': `${project.name}!\n` });
    case 'datapack':
      return zip({ ...pack, [`data/${project.slug}/functions/load.mcfunction`]: 'say hello\n' });
    case 'shader':
      // The version number is part of the text, so each version of a shader has its own hash. The
      // two kinds of pack above don't contain it, so versions of one such project have equal
      // bytes.
      return zip({ 'shaders/final.fsh': `// ${project.name} ${version.number}\nvoid main() {}\n` });
    case 'world': {
      // As in many archives, the world lies two folders deep, and a Mac has added files.
      const folder = `${project.name} v${version.number}/${project.name}`;
      return zip({
        [`${folder}/level.dat`]: writeLevelDat({
          LevelName: project.name,
          GameType: 0,
          LastPlayed: 1_704_153_600_000n,
          Version: { Name: version.games[0]! },
        }),
        [`${folder}/region/r.0.0.mca`]: `${project.slug} ${version.number}`,
        ...(picture && { [`${folder}/icon.png`]: picture }),
        [`__MACOSX/${folder}/._level.dat`]: 'Mac OS X',
      });
    }
    default:
      return modJar(project, version, picture);
  }
}

function modJar(
  project: ProjectPlan,
  { number, loaders, needs }: VersionPlan,
  picture: Buffer | undefined,
): Promise<Buffer> {
  const { name, summary, authors } = project;
  const id = modId(project.slug);
  // Uses the same conversion as the mod's own id, so that a dependency names exactly the id which
  // the required mod declares.
  const required = (needs?.required ?? []).map(modId);
  const icon = picture && 'icon.png';
  // JSON.stringify quotes and escapes names and summaries, since TOML strings use the same escapes
  // for quotes and line breaks. The loader itself is the first dependency.
  const toml = (loader: string): string =>
    [
      'modLoader = "javafml"\nloaderVersion = "[1,)"\nlicense = "MIT"',
      `[[mods]]\nmodId = "${id}"\nversion = "${number}"\ndisplayName = ${JSON.stringify(name)}`,
      `authors = ${JSON.stringify(authors.join(', '))}\ndescription = ${JSON.stringify(summary)}`,
      ...[loader, ...required].map(
        (other) =>
          `[[dependencies.${id}]]\nmodId = "${other}"\nmandatory = true\nversionRange = "[0,)"`,
      ),
    ].join('\n');
  const metadata: Entries = {
    fabric: JSON.stringify({
      schemaVersion: 1,
      id,
      version: number,
      name,
      description: summary,
      authors,
      ...(icon && { icon }),
      depends: Object.fromEntries(['fabricloader', ...required].map((other) => [other, '*'])),
    }),
    forge: toml('forge'),
    neoforge: toml('neoforge'),
  };
  const places: Record<string, string> = {
    fabric: 'fabric.mod.json',
    forge: 'META-INF/mods.toml',
    neoforge: 'META-INF/neoforge.mods.toml',
  };
  return jar({
    ...Object.fromEntries(
      loaders.flatMap((loader) => {
        // Metadata is built for all three loaders, but only that of the version's own loaders is
        // packed. A version for fabric and forge gets both files in one jar, and a loader without
        // an entry in places is skipped.
        const [place, content] = [places[loader], metadata[loader]];
        return place && content ? [[place, content]] : [];
      }),
    ),
    ...(picture && { 'icon.png': picture }),
  });
}

/**
 * Forge allows no hyphens in mod ids, so "lanterns-everywhere" becomes "lanterns_everywhere".
 */
function modId(slug: string): string {
  return slug.replaceAll('-', '_');
}

/*
 * Lets a loader's processors find the game's server mappings by adding them as a downloadable
 * library that stays off the classpath.
 */
import type { VersionJson } from '../../../bridge/records/version-json.ts';
import { mavenPath } from '../../gamefiles/libraries/maven.ts';

/** Adds the server's mappings to the loader's libraries if a processor reads them. */
export function injectServerMappings(loader: VersionJson, game: VersionJson): VersionJson {
  const mappings = game.downloads?.server_mappings;
  if (!mappings) return loader;
  const name = `net.minecraft:server:${game.id}:mappings@txt`;
  const { data = {}, processors = [], libraries = [] } = loader;
  const texts = [
    ...Object.values(data).flatMap(({ client, server }) => [client, server]),
    ...processors.flatMap(({ args }) => args),
  ];
  const isKnown = libraries.some((library) => library.name === name);
  // Processors cite a library in square brackets: for game id 1.20.1 the text must be exactly
  // [net.minecraft:server:1.20.1:mappings@txt]. A library of that name is not added twice.
  if (isKnown || !texts.includes(`[${name}]`)) return loader;
  const { url, sha1, size } = mappings;
  const artifact = { url, sha1, size, path: mavenPath(name) };
  const library = { name, downloads: { artifact }, includeInClasspath: false, downloadable: true };
  return { ...loader, libraries: [...libraries, library] };
}

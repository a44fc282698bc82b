import { mavenPath } from '../../main/gamefiles/libraries/maven.ts';
import { fileRecord, hashOf, jar } from './archives.ts';
import { StandIn } from './server.ts';

/**
 * The jar that this repository, and the game's own, hold at a Maven path. The tiny Java runs each
 * of them as a tool of a loader's installer.
 */
export function libraryAt(path: string): Promise<Buffer> {
  const names = path.includes('natives') ? ['libtiny.so', 'tiny.dll'] : ['name.txt'];
  return jar(Object.fromEntries(names.map((name) => [name, path])), 'standin.Processor');
}

/** A library as the descriptions of loaders list it, with its file in a repository. */
export async function checkedLibrary(repository: string, coordinate: string) {
  const path = mavenPath(coordinate);
  const artifact = { path, ...fileRecord(`${repository}/${path}`, await libraryAt(path)) };
  return { name: coordinate, downloads: { artifact } };
}

/** Answers every path below the prefix with its library, or the ".sha1" beside it. */
export function addRepository(service: StandIn, prefix: string): void {
  service.on('GET', `${prefix}/*`, async ({ path }) => {
    const library = await libraryAt(path.slice(prefix.length + 1).replace(/\.sha1$/, ''));
    return { body: path.endsWith('.sha1') ? hashOf(library) : library };
  });
}

/** Maven Central and the loaders' own repositories in one: every library exists. */
export async function startMaven(): Promise<StandIn> {
  const maven = await new StandIn('maven').start();
  addRepository(maven, '');
  maven.endpoints = { MAVEN_CENTRAL_URL: `${maven.url}/`, MAKER_MAVEN_URL: `${maven.url}/` };
  return maven;
}

import { mavenPath } from '../../main/gamefiles/libraries/maven.ts';
import { answerFile, fileRecord, jar } from './archives.ts';
import { PROCESSOR_CLASS } from './real-tools.ts';
import { StandIn } from './server.ts';

/** Returns the jar at a Maven path. Jars below "standin" are tools of a loader's installer. */
export function libraryAt(path: string): Promise<Buffer> {
  if (path.startsWith('standin/')) {
    return jar({ 'standin/Processor.class': PROCESSOR_CLASS }, 'standin.Processor');
  }
  const names = path.includes('natives') ? ['libtiny.so', 'tiny.dll'] : ['name.txt'];
  return jar(Object.fromEntries(names.map((name) => [name, path])));
}

/** Returns the JSON entry of a library, with the address, hash and size of its file. */
export async function checkedLibrary(repository: string, coordinate: string) {
  const path = mavenPath(coordinate);
  const artifact = { path, ...fileRecord(`${repository}/${path}`, await libraryAt(path)) };
  return { name: coordinate, downloads: { artifact } };
}

/** Maven Central and the loaders' own repositories in one: nearly every library exists. */
export async function startMaven(): Promise<StandIn> {
  const maven = await new StandIn('maven').start();
  maven.on('GET', '/*', async ({ path }) =>
    answerFile(path, await libraryAt(path.slice(1).replace(/\.sha1$/, ''))),
  );
  // Installers carry the libraries of Forge and NeoForge; the game's own repository has Mojang's.
  const elsewhere = ['/net/minecraftforge/*', '/net/neoforged/*', '/com/mojang/*'];
  for (const path of elsewhere) {
    maven.on('GET', path, () => ({ status: 404 }));
  }
  maven.endpoints = { MAVEN_CENTRAL_URL: `${maven.url}/`, MAKER_MAVEN_URL: `${maven.url}/` };
  return maven;
}

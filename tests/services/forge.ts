import { answerFile } from './archives.ts';
import { copyingInstaller, processingInstaller } from './loader-installers.ts';
import { StandIn } from './server.ts';

/** By game version, oldest build first. 7.8.0.684 is the first one with an installer. */
const BUILDS: Record<string, string[]> = {
  '1.5.2': ['7.8.0.683', '7.8.0.684'],
  '1.12.2': ['14.23.5.2768', '14.23.5.2851', '14.23.5.2859'],
  '1.20.1': ['47.1.0', '47.2.0'],
  '1.20.4': ['49.0.14'],
};

/** The lists of Forge's builds and their installers. */
export async function startForge(maven: StandIn): Promise<StandIn> {
  const forge = await new StandIn('forge').start();
  const raws = Object.entries(BUILDS).map(([game, builds]) => [
    game,
    builds.map((build) => `${game}-${build}`),
  ]);
  forge.get('/files/maven-metadata.json', Object.fromEntries(raws));
  // Game versions 1.5.2 and 1.20.4 have builds but no promotions.
  forge.get('/files/promotions_slim.json', {
    homepage: `${forge.url}/files/`,
    promos: {
      '1.12.2-latest': '14.23.5.2859',
      '1.12.2-recommended': '14.23.5.2859',
      '1.20.1-latest': '47.2.0',
      '1.20.1-recommended': '47.2.0',
    },
  });
  forge.on('GET', '/maven/:raw/:file', async ({ params }) => {
    const raw = params.raw!;
    const [gameVersion = '', loaderVersion = ''] = raw.split('-');
    const isKnown = BUILDS[gameVersion]?.includes(loaderVersion);
    const name = `forge-${raw}-installer.jar`;
    // Comparing only the start of the name also admits names with an ending added, such as
    // `.sha1`; `answerFile` gets the full name.
    if (!isKnown || !params.file!.startsWith(name)) return { status: 404 };
    // The installer's form changes within 1.12.2: build 14.23.5.2768 gets the copying kind,
    // 14.23.5.2851 the processing kind.
    const isOld = gameVersion === '1.5.2' || loaderVersion === '14.23.5.2768';
    const installer = isOld ? copyingInstaller : processingInstaller;
    const library = `net.minecraftforge:forge:${raw}`;
    const options = { gameVersion, loaderVersion, library, repository: maven.url };
    return answerFile(params.file!, await installer({ loader: 'forge', ...options }));
  });
  forge.endpoints = {
    FORGE_FILES_BASE: `${forge.url}/files`,
    FORGE_MAVEN_BASE: `${forge.url}/maven`,
  };
  return forge;
}

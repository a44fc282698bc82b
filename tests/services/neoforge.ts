/*
 * Serves a list of builds for each artifact in BUILDS and makes an installer when one is
 * requested. Both answers come from the same table, so a listed build can also be fetched.
 */
import { answerFile } from './archives.ts';
import { processingInstaller } from './loader-installers.ts';
import { StandIn } from './server.ts';

/** Game versions by artifact and build, oldest first. For 1.20.1 the artifact is still "forge". */
const BUILDS: Record<string, Record<string, string>> = {
  forge: { '1.20.1-47.1.99': '1.20.1', '1.20.1-47.1.106': '1.20.1' },
  neoforge: {
    '0.25w14craftmine.3-beta': '25w14craftmine',
    '20.4.80-beta': '1.20.4',
    '20.4.237': '1.20.4',
    '26.2.0.0-alpha.3+snapshot-3': '26.2-snapshot-3',
  },
};

/** NeoForge's Maven repository: the lists of builds and their installers. */
export async function startNeoForge(maven: StandIn): Promise<StandIn> {
  const neoforge = await new StandIn('neoforge').start();
  for (const [artifact, builds] of Object.entries(BUILDS)) {
    const versions = Object.keys(builds).map((version) => `      <version>${version}</version>`);
    neoforge.get(
      `/releases/${artifact}/maven-metadata.xml`,
      `<?xml version="1.0" encoding="UTF-8"?>
<metadata>
  <groupId>net.neoforged</groupId>
  <artifactId>${artifact}</artifactId>
  <versioning>
    <versions>
${versions.join('\n')}
    </versions>
  </versioning>
</metadata>
`,
    );
  }
  // Needs three parts after `/releases`, so it does not catch the metadata addresses, which have
  // two.
  neoforge.on('GET', '/releases/:artifact/:raw/:file', async ({ params }) => {
    const { artifact, raw, file } = params as Record<'artifact' | 'raw' | 'file', string>;
    const gameVersion = BUILDS[artifact]?.[raw];
    const name = `${artifact}-${raw}-installer.jar`;
    // Compares only the start of the name, so that a file beside the installer, such as one with
    // `.sha1` added, also reaches answerFile.
    if (!gameVersion || !file.startsWith(name)) return { status: 404 };
    // Only the older artifact has the game version in its build: `1.20.1-47.1.106` becomes
    // `47.1.106`, while `20.4.237` stays whole.
    const installer = await processingInstaller({
      loader: 'neoforge',
      gameVersion,
      loaderVersion: raw.replace('1.20.1-', ''),
      library: `net.neoforged:${artifact}:${raw}`,
      repository: maven.url,
    });
    return answerFile(file, installer);
  });
  neoforge.endpoints = { NEOFORGE_MAVEN_BASE: `${neoforge.url}/releases` };
  return neoforge;
}

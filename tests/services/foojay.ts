/*
 * Plays a catalogue of Java builds through its whole chain of requests: a search gives ids, an id
 * leads to a download address and perhaps a checksum, and the address gives the archive. Nothing
 * is remembered between requests, because an id holds all that is needed to build its archive
 * again. Sizes and checksums come from separately built archives, so they match a download only if
 * equal ids give equal bytes.
 */
import { hashOf } from './archives.ts';
import { javaArchive } from './java-runtimes.ts';
import { StandIn } from './server.ts';

/** The builds by the version or range that a query names, in reverse alphabetical order. */
const VERSIONS: Record<string, string[]> = {
  '8': ['8.0.392+8', '8.0.382+5'],
  '8.0.222..<8.0.251': ['8.0.242+20'],
  '8.0.302..<8.0.321': ['8.0.312+7', '8.0.302+8'],
  '17': ['17.0.9+9', '17.0.10+7'],
  '21': ['21.0.2+13'],
};

/**
 * The catalogue of Java builds, with the archives that it leads to. It has no builds for Windows,
 * and only Temurin's have a checksum.
 */
export async function startFoojay(): Promise<StandIn> {
  const foojay = await new StandIn('foojay').start();
  // Takes the id apart by underscores: `temurin_linux_jre_17.0.9+9` gives the system "linux" and
  // the version "17.0.9+9". No part of an id may therefore contain an underscore itself.
  const archiveOf = (id: string): Buffer => {
    const [, system, , version = ''] = id.split('_');
    return javaArchive(version, system === 'macos' ? 'Contents/Home/' : '');
  };
  foojay.on('GET', '/disco/v3.0/packages', ({ query }) => {
    // A parameter that is absent or empty doesn't filter, while an unlisted value leaves nothing.
    const oneOf = (name: string, all: string[]) => {
      const wanted = query.get(name);
      return wanted ? all.filter((each) => each === wanted) : all;
    };
    const system = query.get('operating_system') ?? '';
    if (system === 'windows') return { body: { result: [] } };
    const libraries = system === 'linux' ? oneOf('libc_type', ['musl', 'glibc']) : ['libc'];
    // The text of the query must equal a key; ranges aren't evaluated. Any other version finds no
    // builds.
    const versions = VERSIONS[query.get('version') ?? ''] ?? [];
    const builds = versions.flatMap((version) =>
      oneOf('distro', ['corretto', 'temurin', 'zulu']).flatMap((distribution) =>
        oneOf('package_type', ['jdk', 'jre']).flatMap((type) =>
          libraries.map((library) => ({ version, distribution, type, library })),
        ),
      ),
    );
    // A query for version 17, Linux, Temurin and "jre" gives four entries: two versions, each for
    // musl and glibc. The id leaves out the C library, so such a pair shares one id and archive.
    const result = builds.map(({ version, distribution, type, library }) => {
      const id = [distribution, system, type, version].join('_');
      return {
        id,
        distribution,
        java_version: version,
        major_version: Number.parseInt(version, 10),
        distribution_version: version.replace('+', '.'),
        package_type: type,
        lib_c_type: library,
        archive_type: 'tar.gz',
        filename: `${id}.tar.gz`,
        // The size of some builds is unknown.
        size: distribution === 'zulu' ? -1 : archiveOf(id).length,
        links: { pkg_info_uri: `${foojay.url}/disco/v3.0/ids/${encodeURIComponent(id)}` },
      };
    });
    return { body: { result } };
  });
  foojay.on('GET', '/disco/v3.0/ids/:id', ({ params }) => {
    const id = params.id!;
    const address = `${foojay.url}/archives/${encodeURIComponent(id)}.tar.gz`;
    const isTemurin = id.startsWith('temurin');
    const info = {
      filename: `${id}.tar.gz`,
      direct_download_uri: address,
      checksum: isTemurin ? hashOf(archiveOf(id), 'sha256') : '',
      checksum_type: isTemurin ? 'sha256' : '',
      checksum_uri: isTemurin ? `${address}.sha256.txt` : '',
    };
    return { body: { result: [info] } };
  });
  foojay.on('GET', '/archives/:id.tar.gz', ({ params }) => ({ body: archiveOf(params.id!) }));
  // Digest, two spaces and file name, the form that `sha256sum` writes.
  foojay.on('GET', '/archives/:id.tar.gz.sha256.txt', ({ params }) => ({
    body: `${hashOf(archiveOf(params.id!), 'sha256')}  ${params.id}.tar.gz\n`,
  }));
  foojay.endpoints = { DISCO_API_BASE: `${foojay.url}/disco/v3.0` };
  return foojay;
}

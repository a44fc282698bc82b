/*
 * Describes as plain data which libraries of a game version are swapped, and which are added, on
 * ARM Macs. Nothing is downloaded here: a patch pairs a name and a version pattern with an
 * override, and the replacement files get their URLs from a repository address joined with a Maven
 * coordinate. The maker's address, read once for each call and handed down, decides which GLFW and
 * Objective-C bridge builds are used and whether LWJGL 2 is covered.
 */
import type { LibraryEntry, RemoteFile, Rule } from '../../../bridge/records/version-json.ts';
import { createLogger } from '../../base/log.ts';
import { endpointTable } from '../../core/endpoints.ts';
import type { AdditionalLibrary, LibraryPatch, LibraryPatchSet } from './library-patches.ts';
import { joinRepositoryUrl, mavenPath } from './maven.ts';

const log = createLogger('LibraryPatches');

const UPDATED_AT = '2026-08-04T00:28:36Z';

/**
 * Both fields of the one rule have to match, so an Intel Mac, which is also `osx`, gets none of
 * these patches.
 */
const APPLE_SILICON: Rule[] = [{ action: 'allow', os: { name: 'osx', arch: 'arm64' } }];
const MAC_NATIVES = 'natives-macos-arm64';

/**
 * The patches that come with the program: they let old versions of the game run on Apple silicon.
 * Versions before 1.18 need libraries that only the repository of this launcher's maker has. For
 * later ones, public libraries are enough.
 */
export function builtInPatches(): LibraryPatchSet {
  const maker = endpointTable.MAKER_MAVEN_URL;
  if (!maker) log.info("The maker's repository has no address: only public libraries are used");
  // The set has three patches either way. With an address, `objcBridge` brings its own bridge
  // override and the third patch covers LWJGL 2. Without one, `objcBridge` replaces only JNA, and
  // the public bridge comes as a separate patch because it needs a Java limit that JNA must not
  // get.
  const patches = [lwjgl3(maker), objcBridge(maker), maker ? lwjgl2(maker) : publicObjcBridge()];
  return { formatVersion: 1, updatedAt: UPDATED_AT, patches };
}

function lwjgl3(maker: string): LibraryPatch {
  const central = endpointTable.MAVEN_CENTRAL_URL;
  // The pattern takes 3.1.x and 3.2.x, so 3.2.2 becomes 3.3.3 while a version that already asks
  // for 3.3.1 is left alone. Natives and classifiers are nulled because the native code comes as
  // libraries of its own, listed under `additionalLibraries`.
  const replace = (artifact: string, version: string, repository: string, size: number) => ({
    match: { name: `org.lwjgl:${artifact}`, versionMatches: '^3\\.[12]\\.' },
    override: {
      version,
      artifact: published(repository, `org.lwjgl:${artifact}:${version}`, size),
      natives: null,
      classifiers: null,
    },
  });
  // The native jar is tied to its Java library: `lwjgl-stb` adds
  // `org.lwjgl:lwjgl-stb:3.3.3:natives-macos-arm64` only where `org.lwjgl:lwjgl-stb` is present.
  // Its version has to stay in step with the overrides below.
  const natives = (artifact: string, size: number): AdditionalLibrary => ({
    onlyIfPresent: `org.lwjgl:${artifact}`,
    library: library(central, `org.lwjgl:${artifact}:3.3.3:${MAC_NATIVES}`, size),
  });
  return {
    id: 'lwjgl3-macos-arm64',
    rules: APPLE_SILICON,
    // With the public `lwjgl-glfw`, a game older than 1.18 ends as soon as its window gets an icon.
    // Such a game asks for an older Java. Without the patch, it runs in Rosetta.
    ...(!maker && { minJava: 17 }),
    skipIf: [{ anyLibrary: { nameMatches: '^org\\.lwjgl:', hasNativeClassifier: MAC_NATIVES } }],
    libraryOverrides: [
      replace('lwjgl', '3.3.3', central, 785029),
      maker
        ? replace('lwjgl-glfw', '3.3.3-trw.1', maker, 140169)
        : replace('lwjgl-glfw', '3.3.3', central, 0),
      replace('lwjgl-jemalloc', '3.3.3', central, 43896),
      replace('lwjgl-openal', '3.3.3', central, 110586),
      replace('lwjgl-opengl', '3.3.3', central, 929192),
      replace('lwjgl-stb', '3.3.3', central, 120283),
      replace('lwjgl-tinyfd', '3.3.3', central, 13400),
    ],
    additionalLibraries: [
      {
        onlyIfMissing: 'org.lwjgl:lwjgl-tinyfd',
        onlyIfPresent: 'org.lwjgl:lwjgl',
        library: library(central, 'org.lwjgl:lwjgl-tinyfd:3.3.3', 13400),
      },
      natives('lwjgl', 48620),
      natives('lwjgl-glfw', 138288),
      natives('lwjgl-jemalloc', 141418),
      natives('lwjgl-openal', 471012),
      natives('lwjgl-opengl', 42487),
      natives('lwjgl-stb', 183628),
      natives('lwjgl-tinyfd', 42498),
    ],
  };
}

function objcBridge(maker: string): LibraryPatch {
  const minecraft = endpointTable.MINECRAFT_LIBRARIES_URL;
  return {
    id: 'objc-bridge-macos-arm64',
    rules: APPLE_SILICON,
    libraryOverrides: [
      ...(maker ? [newerObjcBridge('1.1-trw.1', maker, 89168)] : []),
      {
        match: { name: 'net.java.dev.jna:jna', versionMatches: '^4\\.' },
        override: {
          version: '5.12.1',
          artifact: published(minecraft, 'net.java.dev.jna:jna:5.12.1', 1866196),
        },
      },
    ],
  };
}

/** Replaces Objective-C bridge 1.0 with 1.1, except for Java 8: the game never uses 1.1 with it. */
function publicObjcBridge(): LibraryPatch {
  return {
    id: 'public-objc-bridge-macos-arm64',
    rules: APPLE_SILICON,
    minJava: 9,
    libraryOverrides: [newerObjcBridge('1.1', endpointTable.MINECRAFT_LIBRARIES_URL, 0)],
  };
}

/**
 * Takes 1.0.x but not 1.1, so a version that already has the newer bridge keeps it. The version
 * argument fills both the override and the coordinate, which therefore can't drift apart.
 */
function newerObjcBridge(version: string, repository: string, size: number) {
  return {
    match: { name: 'ca.weblite:java-objc-bridge', versionMatches: '^1\\.0\\.' },
    override: {
      version,
      artifact: published(repository, `ca.weblite:java-objc-bridge:${version}`, size),
      natives: null,
      classifiers: null,
    },
  };
}

/**
 * Needs a maker address, since the ARM build of `lwjgl-platform` is fetched from there. The two
 * plain Java jars come from the game's own library repository.
 */
function lwjgl2(maker: string): LibraryPatch {
  const minecraft = endpointTable.MINECRAFT_LIBRARIES_URL;
  // Matches 2.9.0 to 2.9.2 and the `2.9.4-babric` builds, but not `2.9.4-nightly-20150209`, which
  // is what the Java jars are replaced with.
  const match = (artifact: string) => ({
    name: `org.lwjgl.lwjgl:${artifact}`,
    versionMatches: '^2\\.9\\.(?:[012]|4-babric)',
  });
  const replace = (artifact: string, size: number) => ({
    match: match(artifact),
    override: {
      version: '2.9.4-nightly-20150209',
      artifact: published(minecraft, `org.lwjgl.lwjgl:${artifact}:2.9.4-nightly-20150209`, size),
    },
  });
  // The part after the last colon is the classifier. The same constant is the value under
  // `natives.osx` and the key in `classifiers`; if they differed, the lookup from one to the other
  // would find no file.
  const natives = `org.lwjgl.lwjgl:lwjgl-platform:2.9.4-trw.2:${MAC_NATIVES}`;
  return {
    id: 'lwjgl2-macos-arm64',
    rules: APPLE_SILICON,
    libraryOverrides: [
      replace('lwjgl', 1047168),
      replace('lwjgl_util', 173887),
      {
        match: match('lwjgl-platform'),
        override: {
          version: '2.9.4-trw.2',
          natives: { osx: MAC_NATIVES },
          classifiers: { [MAC_NATIVES]: published(maker, natives, 590346) },
        },
      },
    ],
  };
}

function library(repository: string, name: string, size: number): LibraryEntry {
  return { name, downloads: { artifact: published(repository, name, size) } };
}

/** The hash stays empty: the download asks the repository for it. A size of 0 means unknown. */
function published(repository: string, coordinate: string, size: number): RemoteFile {
  return { url: joinRepositoryUrl(repository, mavenPath(coordinate)), sha1: '', size };
}

/*
 * Turns a picked version into the fields of an instance's record and a function that installs it.
 * `chooseVersion` takes one of two ways: most versions have a description to read, the others are
 * made by a loader's installer. Both do their lookups before they return, so a version that can't
 * be had fails before the caller touches a record. Nothing is installed until the caller calls
 * `install`.
 */
import { gameTypeFromVersionId, isInstallerLoader } from '../../../bridge/game-types.ts';
import type { InstallResult } from '../../../bridge/records/installation.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import type { ModdedVersionEntry, VersionEntry } from '../../../bridge/records/versions.ts';
import { canonicalRuntimeComponent } from '../../gamefiles/java/components.ts';
import { LOCAL_VERSION_SCHEME } from '../../gamefiles/versions/version-folders.ts';
import { getInstaller, type InstallTarget } from './installer.ts';
import type { InstanceTools } from './instance-tools.ts';
import { resolveFor } from './instance-version.ts';
import {
  readGameVersion,
  readLoaderVersionFromVersionJson,
  resolveLoaderInstaller,
} from './loader-version.ts';

/** A version that the player picked: its fields for an instance's record, and how to install it. */
export interface ChosenVersion {
  /**
   * Callers spread these over a record, so a field that is `undefined` here also overwrites the
   * old value.
   */
  fields: Pick<
    InstanceRecord,
    'versionId' | 'gameType' | 'minecraftVersion' | 'loaderVersion' | 'javaComponent'
  >;
  /** Whether the version is made by running its loader's installer. */
  isInstallerBased: boolean;
  install: (target: InstallTarget) => Promise<InstallResult>;
}

/** Fails when the version can't be found or fetched. `instance` is the one that gets the version. */
export function chooseVersion(
  entry: VersionEntry | ModdedVersionEntry,
  instance: Pick<InstanceRecord, 'javaPath'>,
  tools: InstanceTools,
): Promise<ChosenVersion> {
  // Only a modded entry can ask for an installer, and the check also lets the compiler accept
  // `entry` below.
  const isInstallerBased = isModded(entry) && entry.installMethod === 1;
  return isInstallerBased ? chooseInstaller(entry, tools) : chooseDescribed(entry, instance, tools);
}

async function chooseDescribed(
  entry: VersionEntry | ModdedVersionEntry,
  instance: Pick<InstanceRecord, 'javaPath'>,
  tools: InstanceTools,
): Promise<ChosenVersion> {
  const { versions } = tools;
  const { url, sha1, id } = entry;
  const isLocal = url.startsWith(LOCAL_VERSION_SCHEME);
  const description = await versions.getVersionJson({ url, sha1, id });
  const version = await resolveFor(instance, description, tools);
  // The player's own client counts as custom even if its description looks like the plain game's.
  const gameType = isLocal && version.gameType === 'vanilla' ? 'custom' : version.gameType;
  // A modded entry names its game and loader; if it names no game, its id has to do. A plain
  // entry's id is itself the game version, such as `1.20.1`, but a local one's id can be any name,
  // so its game version is looked up.
  const loader = isModded(entry)
    ? { minecraftVersion: gameVersionOf(entry) || id, loaderVersion: entry.loader }
    : {
        minecraftVersion: isLocal ? await readGameVersion(id, gameType, versions) : id,
        loaderVersion: readLoaderVersionFromVersionJson(version),
      };
  return {
    fields: {
      versionId: id,
      gameType,
      ...loader,
      javaComponent: canonicalRuntimeComponent(version.javaVersion.component),
    },
    isInstallerBased: false,
    install: (target) => getInstaller().installVanilla(target),
  };
}

/**
 * No version description is read on this way, so `javaComponent` stays undefined.
 */
async function chooseInstaller(
  entry: ModdedVersionEntry,
  { versions }: InstanceTools,
): Promise<ChosenVersion> {
  const gameType = gameTypeFromVersionId(entry.id) ?? '';
  // An id without a known loader becomes an empty string above and is refused here too.
  if (!isInstallerLoader(gameType)) throw new Error(`No installer makes ${entry.id}`);
  const minecraftVersion = gameVersionOf(entry);
  const build = { gameType, mcVersion: minecraftVersion, loaderVersion: entry.loader } as const;
  // Found now and kept for `install`, so a missing installer shows before the instance changes.
  const installer = await resolveLoaderInstaller(build, versions);
  return {
    fields: {
      versionId: entry.id,
      gameType,
      minecraftVersion,
      loaderVersion: entry.loader,
      javaComponent: undefined,
    },
    isInstallerBased: true,
    install: (target) => getInstaller().installModded(target, installer),
  };
}

function isModded(entry: VersionEntry | ModdedVersionEntry): entry is ModdedVersionEntry {
  return 'minecraft' in entry && 'loader' in entry;
}

/**
 * Entries name the game version in either field; an empty string means in neither.
 */
function gameVersionOf({ minecraft, mcversion }: ModdedVersionEntry): string {
  return minecraft || mcversion || '';
}

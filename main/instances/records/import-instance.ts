/*
 * Turns an imported version or a modpack's details into a record of the instance list. An import
 * starts from a version description that is already stored: it is read and resolved, and then goes
 * to the loader's own installer if it runs Forge or NeoForge without OptiFine, or else to the
 * plain installation. Both ways add the record as incomplete before they start the installer with
 * its id, and return without waiting for the installation. A modpack is only registered here, and
 * nothing is started for it.
 */
import { isFabricMetaGameType, isInstallerLoader } from '../../../bridge/game-types.ts';
import type {
  InstanceRecord,
  LauncherVisibility,
  ModpackInfo,
} from '../../../bridge/records/instances.ts';
import type { VersionJson } from '../../../bridge/records/version-json.ts';
import { createLogger } from '../../base/log.ts';
import type { InstanceImport } from '../../core/registry.ts';
import { canonicalRuntimeComponent } from '../../gamefiles/java/components.ts';
import { mavenVersion } from '../../gamefiles/libraries/maven.ts';
import { VersionManagerError } from '../../gamefiles/version-manager-error.ts';
import { forgeLoaderVersion } from '../../gamefiles/versions/forge-builds.ts';
import { followInstall } from './background-install.ts';
import { getInstaller } from './installer.ts';
import { newRecord, type InstanceTools } from './instance-tools.ts';
import { resolveFor } from './instance-version.ts';
import {
  readLoaderVersionFromVersionJson,
  resolveLoaderInstaller,
  type LoaderChoice,
} from './loader-version.ts';

const log = createLogger('Instances');

/** Adds the instance and installs its game files in the background. The caller fills its folder. */
export async function importCustomInstance(
  imported: InstanceImport,
  tools: InstanceTools,
): Promise<InstanceRecord> {
  const { list, versions } = tools;
  const { versionId, gameType: wantedType, ...fields } = imported;
  // These checks come before the list is touched, so an import that fails here leaves no record
  // behind.
  if (!versions.hasLocalVersion(versionId)) {
    throw new VersionManagerError(
      'VERSION_NOT_FOUND',
      `Imported version JSON missing: ${versionId}`,
    );
  }
  const description = await versions.readStoredVersion(versionId);
  if (!description) throw invalid(`Imported version JSON is unreadable: ${versionId}`);
  const version = await resolveFor(imported, description, tools);
  // A game type that the import names wins over the one found in the resolved version.
  const gameType = wantedType ?? version.gameType;
  // The loader's installer knows nothing of OptiFine, and would leave it out.
  const hasOptifine = version.libraries.some(({ name }) => /^optifine:/i.test(name));
  // Forge with OptiFine goes on below instead: it keeps its own version id and is installed by
  // `installVanilla`.
  if (isInstallerLoader(gameType) && !hasOptifine) {
    return importModdedInstance(imported, description, tools);
  }

  // The keys after `newRecord` override what it returns. For the type "custom", the version's own
  // id also stands as its Minecraft version.
  const record = list.add({
    ...newRecord(
      { ...fields, type: 'custom', installComplete: false, versionId, gameType },
      tools.now(),
    ),
    minecraftVersion: gameType === 'custom' ? versionId : imported.minecraftVersion,
    loaderVersion: isFabricMetaGameType(gameType)
      ? readLoaderVersionFromVersionJson(version)
      : undefined,
    javaComponent: canonicalRuntimeComponent(version.javaVersion.component),
  });
  log.info(`Starting install for imported instance ${record.id}...`);
  const install = getInstaller().installVanilla({ instanceId: record.id });
  // Not awaited: the caller gets the record while the installation may still be running.
  void followInstall('Import install', record, install);
  return record;
}

/**
 * Looks for the loader in the description as it was stored, not in the resolved version. The
 * imported version id is replaced: Minecraft 1.20.1 with Forge 47.2.0 is recorded as
 * "1.20.1-forge-47.2.0".
 */
async function importModdedInstance(
  { versionId, ...fields }: InstanceImport,
  description: VersionJson,
  { list, versions, now }: InstanceTools,
): Promise<InstanceRecord> {
  const loader = findInstalledLoader(description);
  if (!loader) {
    throw invalid(`Imported version ${versionId} has no recognizable Forge/NeoForge loader`);
  }
  const { gameType, loaderVersion } = loader;
  const { minecraftVersion } = fields;
  const build = { ...loader, mcVersion: minecraftVersion };
  // If this fails, no record has been added yet.
  const installer = await resolveLoaderInstaller(build, versions);
  const record = list.add(
    newRecord(
      {
        ...fields,
        type: 'custom',
        installComplete: false,
        versionId: `${minecraftVersion}-${gameType}-${loaderVersion}`,
        gameType,
        loaderVersion,
      },
      now(),
    ),
  );
  log.info(`Starting modded install for imported instance ${record.id}...`);
  const install = getInstaller().installModded({ instanceId: record.id }, installer);
  void followInstall('Import install', record, install);
  return record;
}

type InstalledLoader = Omit<LoaderChoice, 'mcVersion'>;

/** Which build of Forge or NeoForge a version description runs. */
export function findInstalledLoader(description: VersionJson): InstalledLoader | undefined {
  // A description without this list is judged by its libraries alone.
  const args = description.arguments?.game ?? [];
  const valueOf = (name: string): string | undefined => {
    // An argument's value is the entry after it. Without the `includes` test, a missing name would
    // give the index -1 + 1 = 0, and so the first argument. An entry that isn't a string, such as
    // one with rules, counts as no value.
    const value = args.includes(name) ? args[args.indexOf(name) + 1] : undefined;
    return typeof value === 'string' ? value : undefined;
  };
  const neoForgeVersion = valueOf('--fml.neoForgeVersion');
  if (neoForgeVersion) return { gameType: 'neoforge', loaderVersion: neoForgeVersion };
  const forgeVersion = valueOf('--fml.forgeVersion');
  if (forgeVersion) {
    // NeoForge's first builds still use Forge's argument for their version.
    const isNeoForge = valueOf('--fml.forgeGroup') === 'net.neoforged';
    return { gameType: isNeoForge ? 'neoforge' : 'forge', loaderVersion: forgeVersion };
  }
  // Reached only if the arguments name no loader. The first library that matches decides.
  for (const { name } of description.libraries ?? []) {
    const library = name.toLowerCase();
    const version = mavenVersion(name);
    if (library.startsWith('net.neoforged:neoforge:')) {
      return { gameType: 'neoforge', loaderVersion: version };
    }
    // Versions of Forge and early NeoForge begin with the game's: "1.20.1-47.2.0".
    const loaderVersion = forgeLoaderVersion(version);
    // Both "net.minecraftforge:forge:" and "net.minecraftforge:minecraftforge:" match. The last
    // colon keeps out libraries whose names merely begin like this, such as
    // "net.minecraftforge:forgespi:".
    if (/^net\.minecraftforge:(minecraft)?forge:/.test(library)) {
      return { gameType: 'forge', loaderVersion };
    }
    if (library.startsWith('net.neoforged:forge:')) return { gameType: 'neoforge', loaderVersion };
  }
  return undefined;
}

export interface ModpackRegistration extends Pick<
  InstanceRecord,
  | 'id'
  | 'directory'
  | 'name'
  | 'icon'
  | 'versionId'
  | 'gameType'
  | 'minecraftVersion'
  | 'loaderVersion'
  | 'memoryMax'
  | 'modLoaders'
  | 'unfinishedImport'
> {
  projectId: string;
  modpackVersionId: string;
  source: ModpackInfo['source'];
  /** The pack can be looked up for updates. */
  linked: boolean;
  /**
   * These don't reach the record by themselves: `registerModpackInstance` copies them one by one,
   * so a new setting has to be added there too.
   */
  settings?: Pick<InstanceRecord, 'resolution' | 'jvmArgs' | 'gameArgs' | 'javaComponent'> & {
    launcherVisibility?: LauncherVisibility;
  };
}

/** Adds a modpack's instance to the list. The caller then installs the pack. */
export function registerModpackInstance(
  registration: ModpackRegistration,
  { list, now }: InstanceTools,
): InstanceRecord {
  // What is taken out here stays out of `fields`, and so out of the record unless it is named
  // below.
  const { projectId, modpackVersionId, source, linked, settings, icon, ...fields } = registration;
  const { resolution } = settings ?? {};
  // Empty values become missing ones: a resolution of 0 x 720 keeps only the height, and an empty
  // icon becomes the furnace. Without `linked`, the record gets no `modpackInfo`.
  const record = list.add({
    ...newRecord({ ...fields, type: 'modpack', installComplete: false }, now()),
    icon: icon || 'Furnace',
    modLoaders: notEmpty(fields.modLoaders),
    jvmArgs: notEmpty(settings?.jvmArgs),
    gameArgs: notEmpty(settings?.gameArgs),
    resolution: resolution && {
      width: resolution.width || undefined,
      height: resolution.height || undefined,
      fullscreen: resolution.fullscreen,
    },
    javaComponent: settings?.javaComponent,
    launcherVisibility: settings?.launcherVisibility,
    ...(linked && { modpackInfo: { projectId, versionId: modpackVersionId, source } }),
  });
  log.info('registerModpackInstance', record.id, list.records.length);
  return record;
}

function notEmpty<T>(values: T[] | undefined): T[] | undefined {
  return values?.length ? values : undefined;
}

function invalid(message: string): VersionManagerError {
  return new VersionManagerError('INVALID_VERSION_JSON', message);
}

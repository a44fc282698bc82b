import type { InstallResult, ModpackInstallRequest } from '../../../bridge/records/installation.ts';
import type { ResolvedVersion } from '../../../bridge/records/version-json.ts';
import { providedService } from '../../base/service.ts';
import type { OptifineInstallerInfo } from '../../gamefiles/versions/optifine.ts';
import type { LoaderInstallerInfo } from './loader-version.ts';

export interface InstallTarget {
  instanceId: string;
  /** Repairs: does again what can't be verified. */
  force?: boolean;
}

export interface OptifineInstaller {
  info: OptifineInstallerInfo;
  installerJarPath: string;
}

/** What the records ask of the installations, which stand above them. */
export interface Installer {
  /** Whether a job of the instance waits or runs. */
  isInstalling(instanceId: string): boolean;
  /** Resolves when nothing writes into the instance's folder any more. */
  cancelAndWait(instanceId: string): Promise<void>;
  /** A version whose description names all that it needs, as with Fabric-like loaders. */
  installVanilla(
    target: InstallTarget,
    wanted: ResolvedVersion | (() => Promise<ResolvedVersion>),
  ): Promise<InstallResult>;
  /** Forge or NeoForge. */
  installModded(target: InstallTarget, loader: LoaderInstallerInfo): Promise<InstallResult>;
  installOptifine(target: InstallTarget, optifine: OptifineInstaller): Promise<InstallResult>;
  /** Makes an instance of a modpack, or brings one to another version. */
  installModpack(request: ModpackInstallRequest): Promise<InstallResult>;
}

export const [getInstaller, provideInstaller] = providedService<Installer>(
  'The installation manager',
);

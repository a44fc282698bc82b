import type { InstallResult, ModpackInstallRequest } from '../../../bridge/records/installation.ts';
import { providedService } from '../../base/service.ts';
import type { OptifineInstallerInfo } from '../../gamefiles/versions/optifine.ts';
import type { LoaderInstallerInfo } from './loader-version.ts';

export interface InstallTarget {
  instanceId: string;
  /** Repairs the instance: files that can't be checked are downloaded or made again. */
  force?: boolean;
}

export interface OptifineInstaller {
  info: OptifineInstallerInfo;
  installerJarPath: string;
}

/** The methods of the installation manager that this folder uses without importing it. */
export interface Installer {
  /** Whether a job of the instance waits or runs. */
  isInstalling(instanceId: string): boolean;
  /** Resolves when nothing writes into the instance's folder any more. */
  cancelAndWait(instanceId: string): Promise<void>;
  /** Installs a version that needs no installer, such as the plain game or a Fabric-like loader. */
  installVanilla(target: InstallTarget): Promise<InstallResult>;
  /** Installs Forge or NeoForge. */
  installModded(target: InstallTarget, loader: LoaderInstallerInfo): Promise<InstallResult>;
  installOptifine(target: InstallTarget, optifine: OptifineInstaller): Promise<InstallResult>;
  /** Installs a modpack as a new instance, or into the instance that it already has. */
  installModpack(request: ModpackInstallRequest): Promise<InstallResult>;
}

export const [getInstaller, provideInstaller] = providedService<Installer>(
  'The installation manager',
);

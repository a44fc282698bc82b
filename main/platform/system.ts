import { execFile } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { homedir, version } from 'node:os';
import path from 'node:path';
import { promisify } from 'node:util';
import { platformInfo } from '../base/platform-info.ts';
import type { BrowserHost } from './browser/host.ts';
import { macLanguage } from './darwin/language.ts';
import type { GpuDevice, SystemFacts } from './platform.ts';
import { tryLoad } from './win32/try-load.ts';

interface GpuInfo {
  gpu: {
    devices: {
      vendorId: number;
      deviceId: number;
      vendorString: string;
      deviceString: string;
      driverVersion: string;
    }[];
    auxAttributes?: { glRenderer?: string };
    featureStatus?: Record<string, string>;
  };
}

export class DesktopSystem implements SystemFacts {
  readonly #host: BrowserHost;
  #gpuInfo: Promise<GpuInfo> | undefined;

  constructor(host: BrowserHost) {
    this.#host = host;
  }

  get locale(): string {
    const language = platformInfo.isMacOS ? macLanguage() : undefined;
    // `Intl.DateTimeFormat` would return the same locale, but hold up the start for 20 ms.
    return language ?? new Intl.PluralRules().resolvedOptions().locale;
  }

  async readableName(): Promise<string> {
    if (platformInfo.isWindows) return version();
    if (platformInfo.isMacOS) {
      const { stdout } = await promisify(execFile)('sw_vers', ['-productVersion']);
      return `macOS ${stdout.trim()}`;
    }
    return prettyName(await readFile('/etc/os-release', 'utf8'));
  }

  async gpuDevices(): Promise<GpuDevice[]> {
    const { gpu } = await this.#getGpuInfo();
    // The first device in the list is the one that the browser draws with.
    return gpu.devices.map((device, at) => ({
      vendorId: device.vendorId,
      deviceId: device.deviceId,
      vendor: device.vendorString,
      name: device.deviceString || (at === 0 && gpu.auxAttributes?.glRenderer) || '',
      driverVersion: device.driverVersion,
      active: at === 0,
    }));
  }

  async gpuFeatures(): Promise<Record<string, string>> {
    const { gpu } = await this.#getGpuInfo();
    return gpu.featureStatus ?? {};
  }

  async desktopFolder(): Promise<string> {
    if (platformInfo.isWindows) {
      const folder = (await tryLoad(import('./win32/desktop-folder.ts')))?.windowsDesktopFolder();
      if (folder) return folder;
    }
    if (platformInfo.isLinux) {
      const config = process.env.XDG_CONFIG_HOME || path.join(homedir(), '.config');
      const folder = desktopFromUserDirs(config, homedir());
      if (folder) return folder;
    }
    return path.join(homedir(), 'Desktop');
  }

  async componentVersions(): Promise<string[]> {
    // The browser isn't started just for this.
    if (!this.#host.isRunning) return [`Browser: ${this.#host.file}`];
    const { product } = await this.#host.ask<{ product: string }>('Browser.getVersion');
    return [`Browser: ${product}`];
  }

  #getGpuInfo(): Promise<GpuInfo> {
    this.#gpuInfo ??= this.#host.ask<GpuInfo>('SystemInfo.getInfo').catch((error: unknown) => {
      // The next call tries again.
      this.#gpuInfo = undefined;
      throw error;
    });
    return this.#gpuInfo;
  }
}

function prettyName(release: string): string {
  const name = /^PRETTY_NAME="?([^"\n]+)"?$/m.exec(release)?.[1];
  if (!name) throw new Error('The system does not tell its name');
  return name;
}

/** Reads where the desktop folder is: its name depends on the user's language. */
function desktopFromUserDirs(config: string, home: string): string | undefined {
  try {
    const text = readFileSync(path.join(config, 'user-dirs.dirs'), 'utf8');
    return /^XDG_DESKTOP_DIR="(.+)"$/m.exec(text)?.[1]?.replace('$HOME', home);
  } catch {
    return undefined;
  }
}

import { cpus, release } from 'node:os';
import { platformInfo } from '../../base/platform-info.ts';
import { service } from '../../base/service.ts';

/** A system, in the words of the game's version files. */
export interface Platform {
  os: 'windows' | 'osx' | 'linux';
  /** "x86", "x64" or "arm64". */
  arch: string;
  /** The system's release, such as "10.0.19045". */
  version: string;
}

const SYSTEMS: Record<string, Platform['os']> = { win32: 'windows', darwin: 'osx', linux: 'linux' };
const PROCESSORS: Record<string, string> = { ia32: 'x86', x64: 'x64', arm64: 'arm64' };

/** Returns the platform for Node.js's names of a system and a processor: "win32", "ia32". */
export function platformOf(system: string, processor: string, version: string): Platform {
  const os = SYSTEMS[system];
  const arch = PROCESSORS[processor];
  if (!os || !arch) throw new Error(`Unsupported platform: ${system} ${processor}`);
  return { os, arch, version };
}

/** This machine's own platform, also when a launcher built for Intel runs on Apple's processor. */
export const hostPlatform = service(() => {
  const isApple = platformInfo.isMacOS && cpus()[0]?.model.includes('Apple');
  return platformOf(process.platform, isApple ? 'arm64' : process.arch, release());
});

/** This machine's platform. If `arch` is given, it replaces the machine's own architecture. */
export function platformForArch(arch: string | undefined): Platform {
  const host = hostPlatform();
  return arch && arch !== host.arch ? { ...host, arch } : host;
}

/** Whether an ARM machine also runs programs for Intel: games without libraries for ARM need that. */
export function runsIntelPrograms({ os, arch }: Platform): boolean {
  return os !== 'linux' && arch === 'arm64';
}

/*
 * Writes facts about the program, the machine and the data folder to the log, first those at hand
 * and then those that the platform has to look up.
 */
import { cpus, hostname, release, totalmem } from 'node:os';
import { createLogger } from '../base/log.ts';
import { getPlatform } from '../platform/current.ts';
import { DATA_DIR } from './paths.ts';
import { appSettings } from './settings.ts';
import { VERSION } from './version.ts';

const log = createLogger('Startup');

/** Logs facts about the program and the machine that help to explain later entries. */
export async function logStartupDiagnostics(): Promise<void> {
  const { app, system } = getPlatform();
  // Started here but awaited after the other facts are logged, so a slow lookup doesn't hold them
  // back. If it fails, the name is undefined and the OS line is left out.
  const name = system.readableName().catch(() => undefined);
  const processors = cpus();
  const acceleration = appSettings.hardwareAcceleration;

  log.info(`Starting (pid ${process.pid}${app.isPackaged ? '' : ', unpackaged'})`);
  log.info(`App version: ${VERSION}`);
  log.info(`Node.js: ${process.versions.node}`);
  log.info(`Platform: ${process.platform} ${release()} (${process.arch})`);
  // The list of processors can be empty: the line then reads "unknown (0 cores)".
  log.info(`CPU: ${processors[0]?.model ?? 'unknown'} (${processors.length} cores)`);
  // Bytes to GiB: 17179869184 / 1024 ** 3 gives "16.0".
  log.info(`Memory: ${(totalmem() / 1024 ** 3).toFixed(1)} GiB`);
  log.info(`Hostname: ${hostname()}`);
  log.info(`Data directory: ${DATA_DIR}`);
  log.info(`Dev mode: ${!app.isPackaged}`);
  log.info(`Hardware acceleration: ${acceleration}`);
  if (!acceleration) log.warn('Hardware acceleration disabled');
  const readable = await name;
  if (readable) log.info(`OS: ${readable}`);
  for (const version of await system.componentVersions()) log.info(version);
}

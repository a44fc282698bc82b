/**
 * Starts the program against stand-ins for every remote service, with a tiny game that really
 * starts, prints and ends: everything can be tried without an account or a network.
 */
import { spawn } from 'node:child_process';
import { randomInt } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { defaultSettings } from '../bridge/default-settings.ts';
import { platformInfo } from '../main/base/platform-info.ts';
import { startServices } from '../tests/services/all.ts';
import { StandIn } from '../tests/services/server.ts';
import { isRunningIn } from './packages.mjs';
import { become, demoHome as home, passSignals, root } from './prepare.mjs';

const command = [path.join(root, 'dist/main/entry.js'), ...process.argv.slice(2)];

if (await isRunningIn(home)) {
  // The demo and its services run already: this second start only makes the demo show its window.
  const endpoints = path.join(home, 'endpoints.json');
  become(process.execPath, command, { TARNWICK_HOME: home, TARNWICK_ENDPOINTS: endpoints });
} else {
  await startWithServices();
}

async function startWithServices(): Promise<void> {
  mkdirSync(home, { recursive: true });

  // The game has no window, so the launcher's own must stay when it starts. The file holds all settings:
  // with some missing, it would count as an earlier version's, and its user would get no welcome.
  const settingsFile = path.join(home, 'settings.json');
  if (!existsSync(settingsFile)) {
    const settings = { ...defaultSettings(platformInfo.platform), minimizeOnLaunch: false };
    writeFileSync(settingsFile, JSON.stringify(settings));
  }

  // The files of earlier runs name addresses of the services, so each service keeps its port.
  const portsFile = path.join(home, 'demo-ports.json');
  const ports = existsSync(portsFile)
    ? (JSON.parse(readFileSync(portsFile, 'utf8')) as Record<string, number>)
    : {};
  StandIn.portFor = (name) => (ports[name] ??= randomInt(10_000, 30_000));
  const services = await startServices();
  writeFileSync(portsFile, JSON.stringify(ports, null, 2));
  console.log(`The demo keeps its files in ${home}. Any offline name signs in.`);
  console.log('Its game has no window, and ends by itself after two minutes.');

  const program = spawn(process.execPath, command, {
    stdio: 'inherit',
    env: { ...process.env, ...services.environment(home), TARNWICK_HOME: home },
  });
  passSignals(program);
  program.on('close', async (code) => {
    await services.stop();
    process.exitCode = code ?? 1;
  });
}

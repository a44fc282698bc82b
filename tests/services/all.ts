/*
 * Starts the local services that tests use in place of remote ones, and bundles them into one
 * object that can stop them, cut them off or resume them together. Their addresses are merged into
 * one endpoint table, which environment() hands to another program through a file.
 */
import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { endpointTable, type EndpointTable } from '../../main/core/endpoints.ts';
import { startContentPlatforms } from './content-platforms.ts';
import { startFabricMeta } from './fabric-meta.ts';
import { startFoojay } from './foojay.ts';
import { startForge } from './forge.ts';
import { startMaker } from './maker.ts';
import { startMaven } from './maven.ts';
import { startMicrosoft } from './microsoft.ts';
import { startMojang } from './mojang.ts';
import { startNeoForge } from './neoforge.ts';
import { startOlvero } from './olvero.ts';
import { PasteService } from './paste.ts';
import { StandIn } from './server.ts';

/**
 * Derived from the function below, so a service added there appears here without a second edit.
 */
export type Services = Awaited<ReturnType<typeof startServices>>;

/** Starts a stand-in for every remote service. */
export async function startServices() {
  // These three start first because others are built on them: Fabric, Forge and NeoForge take
  // maven, and maker and olvero take the pictures of the content platforms.
  const maven = await startMaven();
  const mojang = await startMojang();
  const platforms = await startContentPlatforms();
  const services = {
    /** Always answers 404. Addresses without a stand-in lead here, not to a real service. */
    elsewhere: await new StandIn('elsewhere').start(),
    maven,
    mojang,
    fabricMeta: await startFabricMeta(maven, mojang),
    forge: await startForge(maven),
    neoforge: await startNeoForge(maven),
    foojay: await startFoojay(),
    maker: await startMaker(platforms.pictures),
    olvero: await startOlvero(platforms.pictures),
    microsoft: await startMicrosoft(),
    paste: await new PasteService().start(),
    ...platforms,
  };
  // Must be taken before the endpoints and functions are added below, since each value here is
  // later stopped or cut off as a service.
  const all: StandIn[] = Object.values(services);
  const endpoints = endpointsOf(services.elsewhere, all);
  return {
    ...services,
    endpoints,
    /** Writes files to `folder` and returns variables that make a program use the stand-ins. */
    environment(folder: string): Record<string, string> {
      const file = path.join(folder, 'endpoints.json');
      writeFileSync(file, JSON.stringify(endpoints, null, 2));
      const certificates = path.join(folder, 'certificates.pem');
      writeFileSync(certificates, services.pictures.certificate);
      // Node.js reads NODE_EXTRA_CA_CERTS only when a process starts, so these variables have to
      // be passed to a new process.
      return {
        NODE_EXTRA_CA_CERTS: certificates,
        TARNWICK_ENDPOINTS: file,
        TARNWICK_ANALYTICS_API_SECRET: 'secret',
        TARNWICK_ANALYTICS_MEASUREMENT_ID: 'G-TARNWICK',
        TARNWICK_CURSEFORGE_API_KEY: services.curseforge.apiKey,
        TARNWICK_MICROSOFT_CLIENT_ID: services.microsoft.clientId,
      };
    },
    stop: async () => void (await Promise.all(all.map((service) => service.stop()))),
    cutOff: () => all.forEach((service) => service.cutOff()),
    resume: () => all.forEach((service) => service.resume()),
  };
}

function endpointsOf(elsewhere: StandIn, services: StandIn[]): Partial<EndpointTable> {
  // Entries that have no address by default are left out, so they appear in the result only if a
  // service sets them.
  const nowhere = Object.entries(endpointTable)
    .filter(([, address]) => address)
    .map(([name]) => [name, `${elsewhere.url}/${name}`]);
  // The services come last, so that their own addresses replace the fallback ones.
  return Object.assign(
    Object.fromEntries(nowhere),
    ...services.map(({ endpoints }) => endpoints),
  ) as Partial<EndpointTable>;
}

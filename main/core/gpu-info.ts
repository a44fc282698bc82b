import { within } from '../base/clock.ts';
import { errorMessage } from '../base/errors.ts';
import { createLogger } from '../base/log.ts';
import { service } from '../base/service.ts';
import { getPlatform } from '../platform/current.ts';
import type { SystemFacts } from '../platform/platform.ts';

const log = createLogger('Game/Gpu');

export type GpuVendor = 'amd' | 'nvidia' | 'intel' | 'apple' | 'other';

const VENDORS: Record<number, GpuVendor> = {
  0x1002: 'amd',
  0x1022: 'amd',
  0x10de: 'nvidia',
  0x8086: 'intel',
  0x106b: 'apple',
};

export interface GpuInfo {
  devices: { vendor: GpuVendor; name: string; driverVersion: string }[];
  /** The machine has a graphics card besides that of its processor. */
  hasDedicated: boolean;
}

/** `vendorId` is the PCI id of the card's maker. */
export function gpuVendor(vendorId: number | undefined): GpuVendor {
  return VENDORS[vendorId ?? 0] ?? 'other';
}

/** The graphics cards of this machine, looked up only once. */
export const getGpuInfo = service(() => readGpuInfo(getPlatform().system));

/** Never throws: if the cards can't be read in time, `devices` is empty. */
export async function readGpuInfo(
  system: Pick<SystemFacts, 'gpuDevices'>,
  patienceMs = 5000,
): Promise<GpuInfo> {
  try {
    const found = await within(patienceMs, system.gpuDevices());
    if (!found) throw new Error('timed out');
    const devices = found.map(({ vendorId, name, driverVersion }) => {
      return { vendor: gpuVendor(vendorId), name, driverVersion };
    });
    const hasDedicated = devices.length > 1 || devices.some(({ vendor }) => vendor === 'nvidia');
    return { devices, hasDedicated };
  } catch (error) {
    log.warn('Failed to read GPU information:', errorMessage(error));
    return { devices: [], hasDedicated: false };
  }
}

/** Whether Windows draws only with Intel graphics of 2011 or older. False if that is unknown. */
export async function hasOnlyOldIntelGraphics(): Promise<boolean> {
  // Not `getGpuInfo`, which may have asked too early on a slow computer, and got no answer.
  const { devices } = await readGpuInfo(getPlatform().system);
  // Microsoft's drawing software is listed like a card, as "other".
  const cards = devices.filter(({ vendor }) => vendor !== 'other');
  return (
    cards.length > 0 &&
    cards.every(({ vendor, driverVersion }) => {
      return vendor === 'intel' && Number.parseInt(driverVersion, 10) < 10;
    })
  );
}

export function describeGpuInfo({ devices }: GpuInfo): string {
  const texts = devices.map(({ vendor, name, driverVersion }) => {
    return (name || vendor) + (driverVersion && ` driver ${driverVersion}`);
  });
  return texts.join(', ') || 'unknown';
}

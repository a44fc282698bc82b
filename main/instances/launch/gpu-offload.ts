import { readdir, readFile, readlink } from 'node:fs/promises';
import path from 'node:path';
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import { platformInfo } from '../../base/platform-info.ts';
import { service } from '../../base/service.ts';
import { gpuVendor, type GpuVendor } from '../../core/gpu-info.ts';

const log = createLogger('Game/Gpu');

/** The graphics card to which Linux can send a game, away from the one that draws the desktop. */
export interface OffloadTarget {
  mode: 'nvidia-prime' | 'dri-prime';
  /** The rule that picked this card out from the others. */
  rule: 'class-3d' | 'hybrid';
  vendor: GpuVendor;
  pciAddress: string;
  driver: string;
  vendorId: number;
  deviceId: number | undefined;
}

export type GpuOffload = { target: OffloadTarget } | { target?: undefined; reason: NoOffload };

type NoOffload = keyof typeof REASONS;

const REASONS = {
  'not-linux': 'not applicable on this platform',
  unreadable: 'could not read /sys',
  'single-gpu': 'only one GPU',
  ambiguous: 'could not tell the cards apart',
} as const;

/** The class of a card that draws but has no outlet for a screen: the second card of a laptop. */
const PCI_CLASS_3D = 0x0302;

/** The free driver runs GeForce cards from before 2018, whose ids are lower, at their lowest speed. */
const FIRST_FAST_WITH_NOUVEAU = 0x1e00;

const PCI_ADDRESS = /^[0-9a-f]{4}:[0-9a-f]{2}:[0-9a-f]{2}\.\d$/i;

interface Card {
  driver: string;
  vendor: GpuVendor;
  vendorId: number;
  deviceId: number | undefined;
  pciAddress: string;
  pciClass: number | undefined;
  /** The machine uses this card for the screen when it starts up. */
  bootVga: boolean;
}

/** The card of this machine to which games can be sent, looked up only once. */
export const getGpuOffload = service(() =>
  platformInfo.isLinux ? findGpuOffload() : Promise.resolve<GpuOffload>({ reason: 'not-linux' }),
);

/** Reads what the kernel tells of the cards. Never throws. */
export async function findGpuOffload(sys = '/sys'): Promise<GpuOffload> {
  try {
    const folder = path.join(sys, 'class/drm');
    const names = (await readdir(folder)).filter((name) => /^card\d+$/.test(name)).sort();
    const found = await Promise.all(names.map((name) => readCard(path.join(folder, name))));
    const cards = found.filter((card) => card !== undefined);
    if (cards.length < 2) return { reason: 'single-gpu' };
    const choice = chooseCard(cards);
    if (!choice) return { reason: 'ambiguous' };

    const { vendor, pciAddress, driver, vendorId, deviceId } = choice.card;
    // Nvidia's variables only work with Nvidia's own driver.
    const isNvidia =
      driver === 'nvidia' &&
      (await readText(path.join(sys, 'module/nvidia/version'))) !== undefined;
    const mode = isNvidia ? 'nvidia-prime' : 'dri-prime';
    const { rule } = choice;
    return { target: { mode, rule, vendor, pciAddress, driver, vendorId, deviceId } };
  } catch (error) {
    log.warn('Failed to read GPU offload information:', errorMessage(error));
    return { reason: 'unreadable' };
  }
}

export function describeGpuOffload(offload: GpuOffload): string {
  if (!offload.target) return `unavailable (${REASONS[offload.reason]})`;
  const { mode, rule, pciAddress, driver } = offload.target;
  const kind = mode === 'nvidia-prime' ? 'nvidia proprietary' : 'mesa';
  const how = rule === 'class-3d' ? '3d-controller' : 'hybrid';
  return `${kind} on ${pciAddress} (driver ${driver}, ${how})`;
}

/** Returns the environment variables that make a game use the `target` card. */
export function offloadVariables({ target }: GpuOffload): Record<string, string> {
  if (!target) return {};
  if (target.mode === 'nvidia-prime') {
    return {
      __NV_PRIME_RENDER_OFFLOAD: '1',
      __GLX_VENDOR_LIBRARY_NAME: 'nvidia',
      __VK_LAYER_NV_optimus: 'NVIDIA_only',
    };
  }
  const { pciAddress, vendorId, deviceId } = target;
  const hex = (id: number): string => id.toString(16).padStart(4, '0');
  return {
    DRI_PRIME: `pci-${pciAddress.replace(/[:.]/g, '_')}`,
    ...(deviceId !== undefined && { MESA_VK_DEVICE_SELECT: `${hex(vendorId)}:${hex(deviceId)}` }),
  };
}

function chooseCard(cards: Card[]): { card: Card; rule: OffloadTarget['rule'] } | undefined {
  const boot = cards.find((card) => card.bootVga);
  const others = cards.filter((card) => card !== boot && !isSlowed(card));
  const controller = others.find((card) => card.pciClass === PCI_CLASS_3D);
  if (controller) return { card: controller, rule: 'class-3d' };
  const [other] = others;
  if (!boot || !other || others.length > 1) return undefined;
  // Two cards of AMD can't be told apart, and with the free driver, a GeForce may be the slow card.
  const isHybrid =
    (boot.vendor === 'intel' && other.vendor !== 'intel') ||
    (boot.vendor === 'amd' && other.driver === 'nvidia');
  return isHybrid ? { card: other, rule: 'hybrid' } : undefined;
}

function isSlowed({ driver, deviceId = Infinity }: Card): boolean {
  return driver === 'nouveau' && deviceId < FIRST_FAST_WITH_NOUVEAU;
}

async function readCard(folder: string): Promise<Card | undefined> {
  const device = path.join(folder, 'device');
  const read = (name: string): Promise<string | undefined> => readText(path.join(device, name));
  const facts = parseUevent((await read('uevent')) ?? '');
  const pciAddress = facts.get('PCI_SLOT_NAME') ?? '';
  if (!PCI_ADDRESS.test(pciAddress)) return undefined;

  const [vendorPart, devicePart] = (facts.get('PCI_ID') ?? '').split(':');
  const vendorId = parseHex(vendorPart) ?? parseHex(await read('vendor'));
  const vendor = gpuVendor(vendorId);
  // Leaves out cards that aren't meant for games, such as those of servers and virtual machines.
  if (vendorId === undefined || vendor === 'other' || vendor === 'apple') return undefined;

  const pciClass = parseHex(facts.get('PCI_CLASS')) ?? parseHex(await read('class'));
  return {
    driver: facts.get('DRIVER') || path.basename(await linkTarget(path.join(device, 'driver'))),
    vendor,
    vendorId,
    deviceId: parseHex(devicePart) ?? parseHex(await read('device')),
    pciAddress,
    pciClass: pciClass === undefined ? undefined : pciClass >> 8,
    bootVga: (await read('boot_vga')) === '1',
  };
}

function parseUevent(text: string): Map<string, string> {
  const facts = new Map<string, string>();
  for (const line of text.split('\n')) {
    const equals = line.indexOf('=');
    if (equals > 0) facts.set(line.slice(0, equals), line.slice(equals + 1).trim());
  }
  return facts;
}

function parseHex(text: string | undefined): number | undefined {
  const value = Number.parseInt(text ?? '', 16);
  return Number.isNaN(value) ? undefined : value;
}

/** A file that can't be read counts as absent. */
async function readText(file: string): Promise<string | undefined> {
  const text = await readFile(file, 'utf8').catch(() => undefined);
  return text?.trim();
}

function linkTarget(link: string): Promise<string> {
  return readlink(link).catch(() => '');
}

/*
 * Tests how graphics cards are described, chosen and handed to a game, on Linux through
 * environment variables and on Windows through the wrapper. Real files in a temporary folder play
 * the kernel's `/sys` and a Java runtime, while small fakes stand in for downloads, checks and the
 * clock. Each test gets a new folder, which `write` fills and the hook below deletes, so no test
 * sees the files of another.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync, existsSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { ManualClock } from '../../../tests/manual-clock.ts';
import { until } from '../../../tests/until.ts';
import { describeGpuInfo, readGpuInfo } from '../../core/gpu-info.ts';
import { JAVA_WRAPPER_COMPONENT } from '../../gamefiles/java/components.ts';
import { canEnableDedicatedGpu, useGpuWrapper, wantsDedicatedGpu } from './dedicated-gpu.ts';
import { describeGpuOffload, findGpuOffload, offloadVariables } from './gpu-offload.ts';
import { placeGpuWrapper, restoreJavaw } from './gpu-wrapper.ts';
import { RuntimeChecks } from './runtime-checks.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'gpu-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

/**
 * Names are relative to the test's folder. Missing parent folders are made, and an existing file
 * is overwritten, which some tests use to change a file midway.
 */
function write(files: Record<string, string>): void {
  for (const [name, text] of Object.entries(files)) {
    const file = path.join(folder, name);
    mkdirSync(path.dirname(file), { recursive: true });
    writeFileSync(file, text);
  }
}

describe('GPU information', () => {
  const device = { deviceId: 1, vendor: '', active: true };

  test('names the devices and says whether one is dedicated', async () => {
    const intel = { ...device, vendorId: 0x8086, name: 'Intel UHD', driverVersion: '31.0' };
    // Without a name, the description falls back to the vendor found from the id, and the empty
    // driver version is left out.
    const amd = { ...device, vendorId: 0x1002, name: '', driverVersion: '' };
    const one = await readGpuInfo({ gpuDevices: async () => [intel] });
    expect([describeGpuInfo(one), one.hasDedicated]).toEqual(['Intel UHD driver 31.0', false]);
    const two = await readGpuInfo({ gpuDevices: async () => [intel, amd] });
    expect([describeGpuInfo(two), two.hasDedicated]).toEqual(['Intel UHD driver 31.0, amd', true]);
  });

  test('is empty when the platform does not answer in time', async () => {
    // The promise never settles, so only the limit of 1 passed here can end the wait.
    const info = await readGpuInfo({ gpuDevices: () => new Promise(() => {}) }, 1);
    expect(describeGpuInfo(info)).toBe('unknown');
  });
});

describe('the card for games on Linux', () => {
  interface TestCard {
    id: string;
    driver: string;
    /** Of the PCI bus, with the programming interface at its end. */
    type?: string;
    isBoot?: boolean;
  }
  // The boot card in most cases below. `chooseCard` looks for a game's card among the others.
  const intel: TestCard = { id: '8086:9A49', driver: 'i915', isBoot: true };

  // The position in the list gives both the card's number and its bus: the second card is `card1`
  // at `0000:01:00.0`. Only one digit is filled in, so a list may hold at most ten cards.
  function addCards(cards: TestCard[]): void {
    for (const [i, { id, driver, type = '30000', isBoot }] of cards.entries()) {
      const device = `class/drm/card${i}/device`;
      write({
        [`${device}/uevent`]: `DRIVER=${driver}\nPCI_CLASS=${type}\nPCI_ID=${id}\nPCI_SLOT_NAME=0000:0${i}:00.0\n`,
        [`${device}/boot_vga`]: isBoot ? '1\n' : '0\n',
        [`class/drm/card${i}-HDMI-A-1/status`]: 'connected',
      });
    }
  }

  // Each row holds the test's name, the cards, the expected description and the expected variables
  // as `NAME=value`, in the order in which they are built.
  test.each<[string, TestCard[], string, string[]]>([
    ['one card', [intel], 'unavailable (only one GPU)', []],
    [
      'a Radeon beside a processor’s own card',
      [intel, { id: '1002:73FF', driver: 'amdgpu' }],
      'mesa on 0000:01:00.0 (driver amdgpu, hybrid)',
      ['DRI_PRIME=pci-0000_01_00_0', 'MESA_VK_DEVICE_SELECT=1002:73ff'],
    ],
    [
      'a GeForce with a free driver',
      [intel, { id: '10DE:25A2', driver: 'nouveau', type: '30200' }],
      'mesa on 0000:01:00.0 (driver nouveau, 3d-controller)',
      ['DRI_PRIME=pci-0000_01_00_0', 'MESA_VK_DEVICE_SELECT=10de:25a2'],
    ],
    [
      'an old GeForce, which is slow with that driver',
      [intel, { id: '10DE:1C8D', driver: 'nouveau', type: '30200' }],
      'unavailable (could not tell the cards apart)',
      [],
    ],
    [
      'two cards that can’t be told apart',
      [intel, { id: '1002:1', driver: 'amdgpu' }, { id: '1002:2', driver: 'amdgpu' }],
      'unavailable (could not tell the cards apart)',
      [],
    ],
    [
      'the card of a virtual machine',
      [intel, { id: '1AF4:1050', driver: 'virtio-pci' }],
      'unavailable (only one GPU)',
      [],
    ],
  ])('%s', async (_, cards, description, variables) => {
    addCards(cards);
    const offload = await findGpuOffload(folder);
    expect(describeGpuOffload(offload)).toBe(description);
    const set = Object.entries(offloadVariables(offload)).map((pair) => pair.join('='));
    expect(set).toEqual(variables);
  });

  // The same GeForce is picked by two rules: beside Intel by its 3D class, and beside AMD, where
  // its class is the ordinary one, because its driver is `nvidia`.
  test.each([
    ['Intel', intel, '30200'],
    ['AMD', { id: '1002:1681', driver: 'amdgpu', isBoot: true }, '30000'],
  ])('a GeForce beside %s gets the variables of its maker’s driver', async (_, boot, type) => {
    addCards([boot, { id: '10DE:25A2', driver: 'nvidia', type }]);
    // Without this file the driver's name alone isn't enough, and the card would get the
    // `dri-prime` variables instead.
    write({ 'module/nvidia/version': '550.1' });
    expect(offloadVariables(await findGpuOffload(folder))).toEqual({
      __NV_PRIME_RENDER_OFFLOAD: '1',
      __GLX_VENDOR_LIBRARY_NAME: 'nvidia',
      __VK_LAYER_NV_optimus: 'NVIDIA_only',
    });
  });

  test('is unknown without the kernel’s folder', async () => {
    // Listing a folder that doesn't exist fails, which has to be told apart from a machine with a
    // single card.
    const offload = await findGpuOffload(path.join(folder, 'none'));
    expect(describeGpuOffload(offload)).toBe('unavailable (could not read /sys)');
  });
});

test('the instance decides about the card, else the setting; a Java of one’s own takes no wrapper', () => {
  // An empty record makes no choice of its own, so the setting decides.
  const instance = {} as InstanceRecord;
  const off = { preferDedicatedGpu: false };
  const on = { preferDedicatedGpu: true };
  const ownJava = { javaPath: 'C:\\java.exe' } as InstanceRecord;
  expect(wantsDedicatedGpu({ useDedicatedGpu: false } as InstanceRecord, on)).toBe(false);
  expect(useGpuWrapper(instance, on, 'javaw.exe', 'win32')).toBe(true);
  // The game would run with the very Java that the instance names, so that file is left alone.
  expect(useGpuWrapper(ownJava, on, 'C:\\java.exe', 'win32')).toBe(false);
  // Too old for the game, which has another.
  expect(useGpuWrapper(ownJava, on, 'javaw.exe', 'win32')).toBe(true);
  // Already on through the setting, so there is nothing left to enable. The lines after it start
  // from the setting being off.
  expect(canEnableDedicatedGpu(instance, on, true, 'linux')).toBe(false);
  expect(canEnableDedicatedGpu(instance, off, true, 'linux')).toBe(true);
  expect(canEnableDedicatedGpu(instance, off, false, 'linux')).toBe(false);
  // The third argument is false here as well, but unlike on Linux that doesn't matter on Windows.
  expect(canEnableDedicatedGpu(instance, off, false, 'win32')).toBe(true);
  expect(canEnableDedicatedGpu(ownJava, off, false, 'win32')).toBe(false);
  expect(canEnableDedicatedGpu(instance, off, true, 'darwin')).toBe(false);
});

describe('the wrapper on Windows', () => {
  const javaw = () => path.join(folder, 'bin/javaw.exe');
  const bin = async () => (await readdir(path.join(folder, 'bin'))).sort();

  // Builds fakes that begin without the wrapper. A successful download flips `isInstalled`, so
  // later calls with the same tools take the path that checks an installed component.
  function tools({ installs = true } = {}) {
    const reports: string[] = [];
    let isInstalled = false;
    const wrapper = path.join(folder, 'wrapper.exe');
    const java = {
      isInstalled: (component: string) => component === JAVA_WRAPPER_COMPONENT && isInstalled,
      isAvailable: async () => true,
      getExecutablePath: () => wrapper,
      async downloadComponent() {
        isInstalled = installs;
        // Written even when the download is to fail, so a test with `installs: false` shows that
        // the result counts and not the file's presence.
        write({ 'wrapper.exe': 'wrapper' });
        return installs ? { success: true as const } : { success: false as const, error: 'no' };
      },
    };
    const checks = new RuntimeChecks({
      // Reports an undamaged component, so no repair message gets into `reports`.
      verifyAndRepair: async () => ({
        skipped: false,
        corrupted: false,
        repaired: false,
        success: true,
      }),
    });
    const report = (status: string) => void reports.push(status);
    return { java, checks, clock: new ManualClock(), reports, report };
  }

  beforeEach(() => {
    // Empty DLLs will do, since only their presence is checked. The text `java` marks the real
    // program, so that tests can tell it from the wrapper.
    write({ 'bin/javaw.exe': 'java', 'bin/msvcp140.dll': '', 'bin/vcruntime140.dll': '' });
  });

  test('takes the place of javaw.exe and gives it back', async () => {
    const used = tools();
    expect(await placeGpuWrapper(javaw(), used)).toBe(javaw());
    // Again, when it is in place, and when a new wrapper has come.
    await placeGpuWrapper(javaw(), used);
    // The bytes now differ from those in `javaw.exe`, so the wrapper is replaced, while the backup
    // from the first call has to stay as it is.
    write({ 'wrapper.exe': 'newer wrapper' });
    expect(await placeGpuWrapper(javaw(), used)).toBe(javaw());
    expect(readFileSync(javaw(), 'utf8')).toBe('newer wrapper');
    // Three calls but one message: the later two find the component installed.
    expect(used.reports).toEqual(['Installing GPU wrapper']);

    await restoreJavaw(path.dirname(javaw()));
    // Would read `wrapper` if the newer wrapper's arrival had renewed the backup.
    expect(readFileSync(javaw(), 'utf8')).toBe('java');
    // Neither the backup nor a temporary file is left over.
    expect(await bin()).toEqual(['javaw.exe', 'msvcp140.dll', 'vcruntime140.dll']);
  });

  test.each(['isAvailable', 'downloadComponent'] as const)(
    'is left out for now if its service is silent: %s',
    async (step) => {
      const used = tools();
      // Replaces just the step under test with one that never answers.
      Object.assign(used.java, { [step]: () => new Promise(() => {}) });
      // Not awaited, since it can't finish before the clock is moved on.
      const placing = placeGpuWrapper(javaw(), used);
      await until(async () => {
        // Moved on in each round, because the wait for a step begins only after earlier promises
        // have settled, and an advance made before that wouldn't end it.
        used.clock.advance(15_000);
        // While the placing is unfinished, the race gives `waiting`, the expectation fails and
        // `until` tries again.
        expect(await Promise.race([placing, 'waiting'])).toBeUndefined();
      });
    },
  );

  test('is left out where it can’t run or be downloaded', async () => {
    expect(await placeGpuWrapper(javaw(), tools({ installs: false }))).toBeUndefined();
    rmSync(path.join(folder, 'bin/msvcp140.dll'));
    // The state after an earlier launch: the wrapper under Java's name, and the real Java in the
    // backup.
    write({ 'bin/javaw.exe': 'wrapper', 'bin/javaw.exe.orig': 'java' });
    // The wrapper can be installed this time, but a DLL is missing, so the real Java has to come
    // back.
    expect(await placeGpuWrapper(javaw(), tools())).toBeUndefined();
    expect(readFileSync(javaw(), 'utf8')).toBe('java');
    expect(existsSync(`${javaw()}.orig`)).toBe(false);
  });
});

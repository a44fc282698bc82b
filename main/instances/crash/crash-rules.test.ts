/*
 * Checks which findings, with which actions and in what order, the crash rules give for recorded
 * game output and Java error files. Most cases go through `analyse`, which builds a context from a
 * temporary folder, the output lines and made-up graphics cards, and evaluates the rules on it.
 * The folder is shared state: a case must put its error files there before it calls `analyse`, and
 * they stay until the case ends. The last three groups call the detection of the early window and
 * the reading of the card's name directly.
 */
import {
  copyFileSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import type { CrashFinding } from '../../../bridge/records/crash.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { buildCrashContext, extractGlRenderer, type GraphicsCards } from './crash-context.ts';
import { evaluateCrashRules } from './crash-rules.ts';
import { hasEarlyDisplayFailure } from './early-display.ts';

/**
 * Error files are dated relative to this moment, because the search drops those last changed
 * before the launch.
 */
const LAUNCHED_AT = Date.UTC(2026, 0, 3, 20, 14);

let directory: string;
// Each case needs an empty folder: the search takes the newest matching file, so one left by
// another case could win.
beforeEach(() => {
  directory = mkdtempSync(path.join(tmpdir(), 'crash-'));
});
afterEach(() => rmSync(directory, { recursive: true }));

const fixture = (name: string): string => path.join(import.meta.dirname, 'fixtures', `${name}.txt`);

/** Leaves a file of a dying Java machine, as long after the launch as told. */
function leaveHsErr(name: string, seconds = 11): void {
  // The seconds go into the name too, so that several files in one case don't overwrite each
  // other: 1 gives "hs_err_pid14001.log", 2 gives "hs_err_pid14002.log".
  const file = path.join(directory, `hs_err_pid${14_000 + seconds}.log`);
  copyFileSync(fixture(name), file);
  const at = new Date(LAUNCHED_AT + seconds * 1000);
  // The time of change decides whether a file belongs to this run. Without this, the copy would
  // carry the present time, and negative seconds could not place it before the launch.
  utimesSync(file, at, at);
}

/** A laptop with two cards; by default the game does not use the better one yet. */
const laptop = (canEnable = true): GraphicsCards => ({
  // Where the output names no card, the first device here supplies the name and the link, hence
  // "AMD Radeon(TM) Graphics" in the generic findings below.
  getGpuInfo: async () => ({
    devices: [{ vendor: 'amd', name: 'AMD Radeon(TM) Graphics' }],
    hasDedicated: true,
  }),
  getGpuOffload: async () => ({}),
  // False withdraws the offer of the dedicated card although there is one: the rules ask for both.
  canEnableDedicatedGpu: () => canEnable,
});

async function analyse(output: string[], cards = laptop()): Promise<CrashFinding[]> {
  // Only `directory` is filled in. The cast hides that from the type checker, so code that starts
  // to read another field gets undefined here.
  const instance = { directory } as InstanceRecord;
  return evaluateCrashRules(await buildCrashContext(instance, output, LAUNCHED_AT, cards));
}

const link = (id: string) => ({ kind: 'link', id });
const useDedicatedGpu = { kind: 'fix', id: 'use_dedicated_gpu' };

// Findings are listed by falling priority: `insufficient_memory` (60) before `page_file_disabled`
// (55), and `out_of_memory` (40) before `gpu_driver_generic` (10). The generic one is missing
// wherever a rule for a certain driver has matched.
it.each<{ name: string; hsErr?: string; output?: string; findings: object[] }>([
  {
    name: 'the early window of NeoForge',
    output: 'output-early-display',
    findings: [
      {
        id: 'forge_early_display',
        actions: [{ kind: 'fix', id: 'disable_early_window' }, link('forge_display_errors')],
      },
    ],
  },
  {
    name: 'too little memory and no page file',
    hsErr: 'hs-err-memory',
    findings: [
      { id: 'insufficient_memory', actions: [] },
      { id: 'page_file_disabled', actions: [] },
    ],
  },
  {
    name: 'a full heap',
    output: 'output-out-of-memory',
    findings: [{ id: 'out_of_memory', actions: [] }],
  },
  ...[
    'failed-allocation',
    'failed-resize',
    'lwjgl-allocation',
    'java-allocation',
    'lowered-heap',
  ].map((name) => ({
    name: `too little memory: ${name}`,
    output: `output-${name}`,
    findings: [{ id: 'insufficient_memory', actions: [] }],
  })),
  {
    name: 'nothing in memory errors of mods',
    output: 'output-memory-of-mods',
    findings: [],
  },
  {
    name: 'the driver of AMD',
    hsErr: 'hs-err-amd',
    findings: [{ id: 'gpu_driver_amd', actions: [link('amd_drivers'), useDedicatedGpu] }],
  },
  {
    name: 'the driver of NVIDIA, called by GLFW',
    hsErr: 'hs-err-nvidia-glfw',
    findings: [{ id: 'gpu_driver_nvidia', actions: [link('nvidia_drivers')] }],
  },
  {
    name: 'a driver named one line later',
    hsErr: 'hs-err-unnamed',
    findings: [
      { id: 'gpu_driver_intel_legacy', actions: [link('intel_drivers'), useDedicatedGpu] },
    ],
  },
  {
    name: 'a crash in GLFW on the named card',
    hsErr: 'hs-err-glfw',
    output: 'output-intel',
    findings: [
      {
        id: 'gpu_driver_generic',
        params: { gpu: 'Intel(R) Iris(R) Xe Graphics' },
        actions: [link('intel_drivers'), useDedicatedGpu],
      },
    ],
  },
  {
    name: 'a crash in GLFW on the only known card',
    hsErr: 'hs-err-glfw',
    output: 'output-out-of-memory',
    findings: [
      { id: 'out_of_memory', actions: [] },
      {
        id: 'gpu_driver_generic',
        params: { gpu: 'AMD Radeon(TM) Graphics' },
        actions: [link('amd_drivers'), useDedicatedGpu],
      },
    ],
  },
  ...['glfw', 'lwjgl'].map((library) => ({
    name: `that Windows has no driver: ${library}`,
    output: `output-no-driver-${library}`,
    findings: [
      {
        id: 'gpu_driver_generic',
        params: { gpu: 'AMD Radeon(TM) Graphics' },
        actions: [link('amd_drivers'), useDedicatedGpu],
      },
    ],
  })),
  {
    name: 'the driver that has crashed, though none seemed to be there',
    hsErr: 'hs-err-amd',
    output: 'output-no-driver-glfw',
    findings: [{ id: 'gpu_driver_amd', actions: [link('amd_drivers'), useDedicatedGpu] }],
  },
  { name: 'nothing in a crash of a mod', output: 'output-broken-mod', findings: [] },
])('recognises $name', async ({ hsErr, output, findings }) => {
  if (hsErr) leaveHsErr(hsErr);
  const lines = output ? readFileSync(fixture(output), 'utf8').split('\n') : [];
  // The whole list is compared, so an extra finding or a wrong order fails as well.
  expect(await analyse(lines)).toEqual(findings);
});

// The modern Intel pattern also fits "ig7icd64.dll". The legacy rule wins because it stands first
// among rules of equal priority, the sort keeps that order, and the modern rule conflicts with it.
it.each([
  ['amdvlk64.dll', 'gpu_driver_amd'],
  ['igvk64.dll', 'gpu_driver_intel_modern'],
  ['ig7icd64.dll', 'gpu_driver_intel_legacy'],
  ['ig8icd64.dll', 'gpu_driver_intel_modern'],
  ['ig9icd64.dll', 'gpu_driver_intel_modern'],
  ['ig11icd64.dll', 'gpu_driver_intel_modern'],
  ['ig12icd64.dll', 'gpu_driver_intel_modern'],
  ['igxelpicd64.dll', 'gpu_driver_intel_modern'],
  ['igxehpgicd64.dll', 'gpu_driver_intel_modern'],
  ['igxe2hpgicd64.dll', 'gpu_driver_intel_modern'],
])('recognises a driver by its module %s', async (module, id) => {
  // Given a text, `replace` changes just the first occurrence, so that one has to be in the line
  // of the problematic frame.
  const hsErr = readFileSync(fixture('hs-err-amd'), 'utf8').replace('atio6axx.dll', module);
  // This file keeps the present as its time of change and counts because that is later than
  // `LAUNCHED_AT`.
  writeFileSync(path.join(directory, 'hs_err_pid1.log'), hsErr);
  expect(await analyse([])).toMatchObject([{ id }]);
});

// The first two lines also fit the pattern behind `out_of_memory`. That rule is tried later and
// conflicts with `insufficient_memory`, so one finding remains.
it.each([
  'java.lang.OutOfMemoryError: unable to create native thread: possibly out of memory',
  'java.lang.OutOfMemoryError: unable to create new native thread',
  'Could not reserve enough space for 16777216KB object heap',
  'Failed to allocate initial Java heap (512M)',
])('gives one advice for a computer without memory: %s', async (line) => {
  expect(await analyse([line])).toEqual([{ id: 'insufficient_memory', actions: [] }]);
});

it.each(['Java heap space', 'GC overhead limit exceeded', 'Metaspace'])(
  'advises more memory also after errors that only share the name: %s',
  async (reason) => {
    const before = readFileSync(fixture('output-memory-of-mods'), 'utf8').split('\n');
    // The lines before give no finding on their own, as the large table shows, so this one comes
    // from the added line.
    expect(await analyse([...before, `java.lang.OutOfMemoryError: ${reason}`])).toEqual([
      { id: 'out_of_memory', actions: [] },
    ]);
  },
);

// Alone, these outputs mean `insufficient_memory`. A failed allocation stops counting as that once
// a full heap is printed anywhere, which leaves the way free for `out_of_memory`.
it.each(['failed-allocation', 'lwjgl-allocation', 'java-allocation'])(
  'advises more memory where a full heap is followed by a %s',
  async (name) => {
    const after = readFileSync(fixture(`output-${name}`), 'utf8').split('\n');
    expect(await analyse(['java.lang.OutOfMemoryError: Java heap space', ...after])).toEqual([
      { id: 'out_of_memory', actions: [] },
    ]);
  },
);

it('reads only the newest "hs_err" file of this run', async () => {
  leaveHsErr('hs-err-memory', -1);
  // This one is recent enough and is passed over only for its ending.
  writeFileSync(path.join(directory, 'hs_err_pid1.txt'), readFileSync(fixture('hs-err-memory')));
  expect(await analyse([])).toEqual([]);
  leaveHsErr('hs-err-memory', 1);
  // Both files are of this run. If the older one were read too, `insufficient_memory` would come
  // first.
  leaveHsErr('hs-err-amd', 2);
  expect(await analyse([])).toMatchObject([{ id: 'gpu_driver_amd' }]);
});

it('works without information on the graphics cards', async () => {
  const unknown: GraphicsCards = {
    getGpuInfo: () => Promise.reject(new Error('timed out')),
    getGpuOffload: () => Promise.reject(new Error('no /sys')),
    canEnableDedicatedGpu: () => true,
  };
  leaveHsErr('hs-err-glfw');
  // With no card known there is no name for `params`, no vendor to choose a link by and no
  // dedicated card to offer, even though enabling one is possible.
  expect(await analyse([], unknown)).toEqual([
    { id: 'gpu_driver_generic', actions: [link('update_drivers')] },
  ]);
  // A card to which Linux can send the game is a dedicated one.
  const offload = { ...unknown, getGpuOffload: async () => ({ target: {} }) };
  expect((await analyse([], offload))[0]?.actions).toContainEqual(useDedicatedGpu);
  expect((await analyse([], laptop(false)))[0]?.actions).toEqual([link('amd_drivers')]);
  // A browser has named its own drawing library in place of the card.
  const name = 'ANGLE (Intel, Intel(R) UHD Graphics 620 (0x00005917) Direct3D11, D3D11)';
  const getGpuInfo = async () => ({ devices: [{ vendor: 'intel', name }], hasDedicated: false });
  // The name is dropped, so `params` is missing and the link follows from the vendor. The offload
  // query still fails here, which must not discard the answer of the other.
  expect(await analyse([], { ...unknown, getGpuInfo })).toEqual([
    { id: 'gpu_driver_generic', actions: [link('intel_drivers')] },
  ]);
});

// What counts is the distance from the current line to the oldest of the latest sightings: 60 - 10
// = 50 is still close, 61 - 10 = 51 is not. The last row shows that the order of the traces
// doesn't matter.
it.each([
  [[10, 40, 55], true],
  [[10, 40, 60], true],
  [[10, 40, 61], false],
  [[61, 40, 10], false],
])('recognises the early window by three traces close together (lines %j: %s)', (at, isFound) => {
  const lines = Array.from({ length: 80 }, () => '');
  lines[at[0]!] = 'FATAL ERROR in native method: GL';
  lines[at[1]!] = 'no context is current';
  lines[at[2]!] = 'at net.minecraftforge.fml.earlydisplay.DisplayWindow';
  expect(hasEarlyDisplayFailure(lines)).toBe(isFound);
});

it.each([
  ['output-help-link', true],
  ['output-help-link-neoforge', true],
  ['output-intel', false],
])('recognises the early window by its help link (%s: %s)', (name, isFound) => {
  // The file goes in as a single line, so distances between traces play no part. The link is found
  // anywhere in a line.
  expect(hasEarlyDisplayFailure([readFileSync(fixture(name), 'utf8')])).toBe(isFound);
});

// A name that is cut off is passed over for the next line, an empty one counts as none, and a line
// after a thousand others is too late. The result must then be undefined, not an empty text, or
// `gpuName` would not fall back to the first device.
it.each([
  [["GL info: Vendor: 'X' Renderer: 'Apple M2' Version: '4.1'"], 'Apple M2'],
  [["GL info: Renderer: 'cut off", 'GL info: llvmpipe GL version 4.5'], 'llvmpipe'],
  [['GL info:  GL version 4.5'], undefined],
  [[...Array<string>(1000).fill(''), 'GL info: llvmpipe GL version 4.5'], undefined],
])('reads the graphics card that the game names: $1', (lines, name) => {
  expect(extractGlRenderer(lines)).toBe(name);
});

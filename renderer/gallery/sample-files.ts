/*
 * Builds made-up files, worlds and screenshots for showing lists without a real game folder. The
 * values are chosen to strain a layout: very long names, a disabled mod, formatting codes, large
 * sizes and empty folders. Dates are counted back from the moment of the call, so ages stay the
 * same whenever the samples are shown.
 */
import type { FileEntry, ScreenshotEntry } from '../../bridge/records/instance-files.ts';
import type { WorldInfo } from '../../bridge/records/worlds.ts';
import { DAY_MS } from '../base/testing/sample-records.ts';

/**
 * Fractions work too: "options.txt" uses 0.2 for a change made earlier the same day.
 */
const ago = (days: number) => new Date(Date.now() - days * DAY_MS).toISOString();

/** The files of a sample game folder. Its subfolders hold `count` files each, but "config" none. */
export function sampleFiles(folder: string, count: number): FileEntry[] {
  // A size of null marks a folder, which then gets 4096 bytes.
  const entry = (name: string, size: number | null, days: number): FileEntry => ({
    name,
    isDirectory: size === null,
    size: size ?? 4096,
    modifiedAt: ago(days),
  });
  if (folder === 'config') return [];
  if (folder) {
    // Sizes look random but repeat on each call: file 1 has 7,919 bytes, and file 632 wraps around
    // at five million to 4,808. Ages start over after 90 files. The padded numbers make the order
    // by name the numeric order.
    return Array.from({ length: count }, (_, n) =>
      entry(`2026-01-${String(n + 1).padStart(5, '0')}.log.gz`, (n * 7919) % 5e6, n % 90),
    );
  }
  return [
    ...['config', 'logs', 'mods', 'resourcepacks', 'saves', 'screenshots'].map((name, n) =>
      entry(name, null, n * 3),
    ),
    entry('lanterns-everywhere.jar.disabled', 482_133, 30),
    entry('notes about the harbour.txt', 1_204, 2),
    entry('options.txt', 6_020, 0.2),
    entry('servers.dat', 812, 12),
    entry(`${'a very long name that somebody gave to a picture '.repeat(3)}.png`, 2_481_000, 5),
  ];
}

export function sampleWorlds(): WorldInfo[] {
  // The given fields come last and so replace the defaults.
  const world = (folderName: string, fields: Partial<WorldInfo>): WorldInfo => ({
    folderName,
    levelName: folderName,
    sizeBytes: 48_000_000,
    modifiedAt: ago(3),
    lastPlayedMs: Date.parse(ago(3)),
    gameMode: 'survival',
    hardcore: false,
    locked: false,
    fromCurseforge: false,
    ...fields,
  });
  // "§6" and "§l" are Minecraft's formatting codes for colour and bold type. The time 0 stands in
  // the record of a world without a known last session.
  return [
    world('New World', { levelName: '§6Golden §lHarbour', locked: true, sizeBytes: 1_240_000_000 }),
    world('Redstone tests', { gameMode: 'creative', lastPlayedMs: Date.parse(ago(20)) }),
    world('hc', { levelName: 'One life', hardcore: true, lastPlayedMs: 0 }),
    world('long', {
      levelName: 'The world that everybody from the old server builds on since the summer of 2019',
      gameMode: 'adventure',
    }),
  ];
}

export function sampleScreenshots(count: number): ScreenshotEntry[] {
  return Array.from({ length: count }, (_, n) => {
    // The hue moves on by 40 degrees per picture, so the tenth has the colour of the first again;
    // the number tells them apart.
    const picture = `<svg xmlns="http://www.w3.org/2000/svg" width="1600" height="900"><rect width="100%" height="100%" fill="hsl(${n * 40} 40% 40%)"/><text x="40" y="50%" font-size="300">${n + 1}</text></svg>`;
    return {
      name: `2026-02-${n + 1}_12.00.00.png`,
      size: 1_200_000,
      modifiedAt: ago(n),
      // `InstanceGalleryTab` appends "?" and a date to this URL. "#" keeps them out of the picture.
      url: `data:image/svg+xml,${encodeURIComponent(picture)}#`,
    };
  });
}

/*
 * Checks the subfolder rule with a table of paths, each judged by game type and Minecraft version.
 */
import { expect, it } from 'vitest';
import type { GameType } from './game-types.ts';
import { isKeptAside } from './kept-aside.ts';

// With Forge before 1.13, only a folder equal to the game version isn't aside: "1.12.2" gives
// false, "1.12.2/old" true. On 1.20.1 even the matching folder is aside.
it.each<[GameType, string, string, boolean]>([
  ['fabric', '1.20.4', 'mods/a.jar', false],
  ['fabric', '1.20.4', 'mods/old/a.jar', true],
  ['fabric', '1.20.4', 'mods/1.20.4/a.jar', true],
  ['fabric', '1.20.4', 'resourcepacks/old/a.zip', false],
  ['quilt', '1.20.4', 'mods/maps/old/a.jar', false],
  ['forge', '1.12.2', 'mods/1.12.2/a.jar', false],
  ['forge', '1.12.2', 'mods/1.12.2/old/a.jar', true],
  ['forge', '1.12.2', 'mods/1.7.10/a.jar', true],
  ['forge', '1.20.1', 'mods/1.20.1/a.jar', true],
  ['optifine', '1.8.9', 'mods/old/a.jar', false],
])('on %s %s, %s is kept aside: %s', (gameType, minecraftVersion, filePath, isAside) => {
  expect(isKeptAside({ gameType, minecraftVersion }, { filePath })).toBe(isAside);
});

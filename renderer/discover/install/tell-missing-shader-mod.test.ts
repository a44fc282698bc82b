/*
 * Checks when a shader without a mod to load it leads to a warning, by reading the titles in the
 * shared toast store. Both tests load the instances first, because an id that the store doesn't
 * know ends the function without a toast.
 */
import { expect, test } from 'vitest';
import type { GameType } from '../../../bridge/game-types.ts';
import { fakeApi } from '../../base/testing/fake-api.ts';
import { sampleContentItem, sampleInstance } from '../../base/testing/sample-records.ts';
import { toastStore } from '../../base/toasts/toast-store.svelte.ts';
import { instancesStore } from '../../library/instances/instances-store.svelte.ts';
import { tellMissingShaderMod } from './tell-missing-shader-mod.ts';

// "osiris.jar" contains "iris", but after a letter, so it doesn't count as the mod. The last two
// rows have no shader mod either, yet expect silence: there the game type decides, not the file
// name.
test.each<[GameType, string, told: boolean]>([
  ['fabric', 'sodium-fabric-0.5.jar', true],
  ['fabric', 'iris-mc1.20.1-1.6.4.jar', false],
  ['fabric', 'iris-mc1.20.1-1.6.4.jar.disabled', true],
  ['fabric', 'osiris.jar', true],
  ['forge', 'preview_OptiFine_1.20.1_HD_U_I6.jar', false],
  ['forge', 'ShadersModCore-v2.3.31-mc1.7.10-f.jar', false],
  ['optifine', 'none.jar', false],
  ['custom', 'none.jar', false],
])('a shader in an instance of %s with %s', async (gameType, filename, told) => {
  const enabled = !filename.endsWith('.disabled');
  const content = [sampleContentItem({ filename, enabled })];
  fakeApi.answer({
    instances: { initialize: () => [sampleInstance({ gameType })] },
    content: { manifest: { get: () => ({ schemaVersion: 1, content }) } },
  });
  await instancesStore.initialize();
  await tellMissingShaderMod('meadow');
  expect(toastStore.items.map(({ title }) => title)).toEqual(told ? ['Shader mod missing'] : []);
  // Empties the shared store, or the next row would find this row's toast.
  for (const { id } of toastStore.items) toastStore.dismiss(id);
});

test('a shader in a Forge client that brings OptiFine along warns of no missing shader mod', async () => {
  // The version id alone matches, so the function returns before it asks for any mods.
  const client = sampleInstance({ gameType: 'forge', versionId: 'ForgeOptiFine 1.12.2' });
  fakeApi.answer({ instances: { initialize: () => [client] } });
  await instancesStore.initialize();
  await tellMissingShaderMod('meadow');
  expect(toastStore.items).toEqual([]);
});

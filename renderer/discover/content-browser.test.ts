/*
 * Checks which content types and filters the browser offers for an instance. One test loads the
 * instance through `initialize`, the other pushes records through a state-change event. Both then
 * open the browser for 'meadow' and read what `contentBrowserStore` makes of the record.
 */
import { expect, test } from 'vitest';
import type { GameType } from '../../bridge/game-types.ts';
import type { InstanceRecord } from '../../bridge/records/instances.ts';
import { fakeApi } from '../base/testing/fake-api.ts';
import { sampleInstance } from '../base/testing/sample-records.ts';
import { instancesStore } from '../library/instances/instances-store.svelte.ts';
import { contentBrowserStore } from './content-browser-store.svelte.ts';
import { browserContentTypes } from './content-type-options.ts';

// The order within a row matters: `toEqual` compares the whole list, and the first type must also
// be the category that is selected on opening, such as 'resourcepack' for vanilla.
test.each<[GameType, ...offered: string[]]>([
  ['fabric', 'mod', 'resourcepack', 'shader', 'datapack', 'world'],
  ['optifine', 'resourcepack', 'shader', 'datapack', 'world'],
  ['vanilla', 'resourcepack', 'datapack', 'world'],
  ['custom', 'resourcepack', 'datapack', 'world'],
])('an instance of %s is offered what it takes', async (gameType, ...offered) => {
  fakeApi.answer({ instances: { initialize: () => [sampleInstance({ gameType })] } });
  await instancesStore.initialize();
  contentBrowserStore.openForInstance('meadow');
  expect(contentBrowserStore.category).toBe(offered[0]);
  expect(browserContentTypes(contentBrowserStore).map(({ id }) => id)).toEqual(offered);
});

test('a search follows the instance’s game version and loader until the player chooses others', async () => {
  const change = (fields: Partial<InstanceRecord>) =>
    fakeApi.fire('instances:state-changed', { instances: [sampleInstance(fields)] });
  const wanted = () => [contentBrowserStore.selectedGameVersion, contentBrowserStore.loaders];
  change({ gameType: 'fabric', minecraftVersion: '1.20.4' });
  contentBrowserStore.openForInstance('meadow');
  expect(wanted()).toEqual(['1.20.4', ['fabric']]);
  // The browser isn't opened again, so the new filters must come from the changed record. Quilt
  // searches for fabric content too, with its own loader first.
  change({ gameType: 'quilt', minecraftVersion: '1.21.4' });
  expect(wanted()).toEqual(['1.21.4', ['quilt', 'fabric']]);
  contentBrowserStore.setLoaders(['quilt']);
  contentBrowserStore.setGameVersionOverride('any');
  // Once both filters are chosen by hand, the change to forge must alter neither.
  change({ gameType: 'forge', minecraftVersion: '1.21.4' });
  expect(wanted()).toEqual(['any', ['quilt']]);
});

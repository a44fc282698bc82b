import { expect, test } from 'vitest';
import type { GameType } from '../../bridge/game-types.ts';
import { fakeApi } from '../base/testing/fake-api.ts';
import { sampleInstance } from '../base/testing/sample-records.ts';
import { instancesStore } from '../library/instances/instances-store.svelte.ts';
import { contentBrowserStore } from './content-browser-store.svelte.ts';
import { browserContentTypes } from './content-type-options.ts';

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

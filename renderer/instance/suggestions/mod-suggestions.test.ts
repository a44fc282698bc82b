/*
 * Tests which mods are suggested for an instance, from the pure functions up to the panel and the
 * store behind it. The first group joins built-in and dependency suggestions and filters them,
 * without any requests. The later tests answer the platform requests through the fake API and
 * check what the panel offers or what the store keeps. The store is one object for all tests here,
 * so what it has found in one test is still there in the next.
 */
import { flushSync } from 'svelte';
import { describe, expect, test, vi } from 'vitest';
import type { GameType } from '../../../bridge/game-types.ts';
import type { ContentItem } from '../../../bridge/records/content.ts';
import { fakeApi } from '../../base/testing/fake-api.ts';
import {
  sampleContentItem,
  sampleInstance,
  sampleProject,
  sampleProjectVersion,
} from '../../base/testing/sample-records.ts';
import { findButton, show } from '../../base/testing/shown-components.ts';
import { contentStore } from '../../discover/content-store.svelte.ts';
import { modSuggestionsStore } from './mod-suggestions-store.svelte.ts';
import {
  applicableSuggestions,
  builtinSuggestions,
  dependencySuggestions,
} from './mod-suggestions.ts';
import ModSuggestionsPanel from './ModSuggestionsPanel.svelte';

const FABRIC_API = { modrinth: 'P7dR8mSH', curseforge: '306612' };

/**
 * The name serves as the project's id too, so mods with different names count as different
 * projects.
 */
const needing = (name: string, projectId: string, fields: Partial<ContentItem> = {}) =>
  sampleContentItem({
    name,
    projectId: name,
    dependencies: [{ projectId, type: 'required', installed: false }],
    ...fields,
  });

function suggested(
  installed: ContentItem[],
  {
    loader = 'fabric',
    source = 'modrinth',
    dismissed = [],
  }: {
    loader?: GameType;
    source?: 'modrinth' | 'curseforge';
    dismissed?: string[];
  } = {},
): [projectId: string, reason: string][] {
  // The built-in suggestions come first because the first suggestion for a project wins. That is
  // why a library shows the general reason even if an installed mod needs it too.
  return applicableSuggestions(
    [...builtinSuggestions(source), ...dependencySuggestions(installed, loader)],
    {
      loader,
      installedIds: new Set(installed.map(({ projectId }) => projectId)),
      dismissed: new Set(dismissed),
    },
  ).map(({ projectId, reason }) => [projectId, reason()]);
}

const MOST_MODS = 'Required by most mods for this loader';

describe('suggested mods', () => {
  test.each([
    ['the library of the loader', {}, [[FABRIC_API.modrinth, MOST_MODS]]],
    ['the library on CurseForge', { source: 'curseforge' }, [[FABRIC_API.curseforge, MOST_MODS]]],
    [
      'the library on Modrinth if the preferred platform lacks it',
      { source: 'curseforge', loader: 'ornithe' },
      [['EHGtwpJv', MOST_MODS]],
    ],
    ['no library that the user has dismissed', { dismissed: ['fabric-api'] }, []],
    ['no library for a loader that needs none', { loader: 'forge' }, []],
  ] as const)('%s', (_, options, expected) => {
    expect(suggested([], options as never)).toEqual(expected);
  });

  // The suggestion carries the Modrinth id, so it is dropped only because `equivalentIds` contains
  // the installed id.
  test('a library from the other platform counts as installed', () => {
    expect(suggested([sampleContentItem({ projectId: FABRIC_API.curseforge })])).toEqual([]);
  });

  test('what several mods lack is suggested once', () => {
    const installed = [
      needing('First', 'library'),
      needing('Second', 'library'),
      needing('Third', 'library', { source: 'local' }),
      needing('Fourth', FABRIC_API.modrinth),
    ];
    // Third is a local file and isn't counted, which leaves Second as the one more. What Fourth
    // needs is already taken by the built-in suggestion.
    expect(suggested(installed)).toEqual([
      [FABRIC_API.modrinth, MOST_MODS],
      ['library', 'Required by First +1 more'],
    ]);
  });

  test('Quilt has a library of its own in place of Fabric’s', () => {
    const installed = [needing('First', FABRIC_API.modrinth)];
    expect(suggested(installed, { loader: 'quilt' })).toEqual([['qvIfYCYJ', MOST_MODS]]);
  });
});

// The two cases differ only in the hash of the other installed item, so the hash alone decides
// whether the button appears.
test.each([
  ['is suggested if it is missing', 'c'.repeat(40), true],
  ['isn’t suggested if it came from another platform', 'a'.repeat(40), false],
])('a library that a mod needs %s', async (_, sha1, isSuggested) => {
  const other = sampleContentItem({ source: 'curseforge', projectId: '1', fileHash: { sha1 } });
  const content = [needing('Chainwork', 'library'), other];
  fakeApi.answer({
    content: {
      manifest: { get: () => ({ schemaVersion: 1, content }) },
      modrinth: { getProject: () => sampleProject(), getVersions: () => [sampleProjectVersion()] },
    },
  });
  await contentStore.loadManifest('meadow');
  // Forge has no built-in library, so the dependency is the only suggestion that can bring an
  // Install button.
  show(ModSuggestionsPanel, {
    instance: sampleInstance({ gameType: 'forge' }),
    collapsible: false,
  });
  await fakeApi.settled();
  flushSync();
  expect(findButton('Install') !== undefined).toBe(isSuggested);
});

test('a library that nobody could look up is looked up again', async () => {
  // The game type is part of the store's key, so an answer kept for Forge by the test above can't
  // be found here.
  const instance = sampleInstance({ gameType: 'neoforge' });
  const [suggestion] = dependencySuggestions([needing('Chainwork', 'library')], 'neoforge');
  const getVersions = vi.fn(() => {
    throw new Error('offline: no network');
  });
  fakeApi.answer({ content: { modrinth: { getProject: () => sampleProject(), getVersions } } });
  await modSuggestionsStore.resolve(suggestion!, instance);
  // Undefined means not looked up. Null would mean that there is nothing to install, and would
  // prevent the second lookup.
  expect(modSuggestionsStore.find(suggestion!, instance)).toBeUndefined();
  await modSuggestionsStore.resolve(suggestion!, instance);
  expect(getVersions).toHaveBeenCalledTimes(2);
});

/*
 * Drives the real dialog component against a fake API and checks what it sends, which callbacks it
 * fires and when a game is launched. A dialog is mounted before each test, with the sample
 * instance as the answer to its create call; tests that need something else replace the answers,
 * and some empty the body and mount another dialog. Downloads and running games live in shared
 * stores, so they are cleared after each test. The DOM is up to date only once the fake API has
 * settled and `flushSync` has run Svelte's pending effects, in that order.
 */
import { flushSync } from 'svelte';
import { SvelteSet } from 'svelte/reactivity';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { fakeApi } from '../../base/testing/fake-api.ts';
import { sampleAnswers } from '../../base/testing/sample-answers.ts';
import { sampleInstance, sampleProgress } from '../../base/testing/sample-records.ts';
import { findButton, press, show } from '../../base/testing/shown-components.ts';
import { downloadsStore } from '../downloads/downloads-store.svelte.ts';
import { gameStore } from '../games/game-store.svelte.ts';
import { instancesStore } from '../instances/instances-store.svelte.ts';
import NewInstanceDialog from './NewInstanceDialog.svelte';

// Called once for the whole module, not before each test, since the store is shared by all of
// them.
downloadsStore.initializeListeners();
const created = sampleInstance({ id: 'minecraft-1-21-4', name: 'Minecraft 1.21.4' });
let events: string[];

beforeEach(async () => {
  events = [];
  fakeApi.answer({
    instances: {
      create() {
        // Fired before the call returns, so the installation is already under way when the dialog
        // gets its answer.
        fakeApi.fire('installation:progress', sampleProgress({ instanceId: created.id }));
        return { success: true, instance: created };
      },
    },
  });
  show(NewInstanceDialog, {
    isOpen: true,
    defaultMinecraftVersion: '1.21.4',
    onCreate: () => void events.push('create'),
    onClose: () => void events.push('close'),
  });
  await fakeApi.settled();
  flushSync();
});
afterEach(() => {
  downloadsStore.instanceDownloads.clear();
  gameStore.runningInstances.clear();
});

async function create(): Promise<void> {
  press('Create Instance');
  await fakeApi.settled();
  flushSync();
}

/**
 * Reports an installation as complete. The id decides whether a waiting launch takes it for its
 * own.
 */
const end = (instanceId: string) =>
  fakeApi.fire('installation:complete', { instanceId, instanceName: '', kind: 'install' });

test('a new instance whose name is only blanks gets the proposed one', async () => {
  const field = document.querySelector('input')!;
  expect(field.placeholder).toBe('Minecraft 1.21.4');
  // Two blanks are not an empty string, so a plain check for emptiness would send them as the
  // name.
  field.value = '  ';
  field.dispatchEvent(new Event('input', { bubbles: true }));
  await create();
  expect(fakeApi.calls('instances.create')[0]).toMatchObject([
    { name: 'Minecraft 1.21.4', versionEntry: { id: '1.21.4' }, icon: expect.any(String) },
  ]);
  expect(events).toEqual(['create', 'close']);
});

test('the dialog proposes a free name, and keeps it when the new instance arrives', async () => {
  const proposal = () => document.querySelector('input')!.placeholder;
  fakeApi.answer({ instances: { initialize: () => [created] } });
  await instancesStore.initialize();
  flushSync();
  expect(proposal()).toBe('Minecraft 1.21.4');
  // The first dialog keeps its proposal although an instance now has that name. A newly mounted
  // one finds the name taken and moves on to "(2)".
  document.body.replaceChildren();
  show(NewInstanceDialog, { isOpen: true, defaultMinecraftVersion: '1.21.4' });
  await fakeApi.settled();
  flushSync();
  expect(proposal()).toBe('Minecraft 1.21.4 (2)');
});

test('an instance created after its dialog was closed is still launched, and doesn’t close the next dialog', async () => {
  // Each create call stays pending until the test calls its stored function, which leaves time to
  // close and reopen the dialog.
  const finish: (() => void)[] = [];
  const answer = { success: true, instance: created } as const;
  fakeApi.answer({
    instances: { create: () => new Promise((resolve) => finish.push(() => resolve(answer))) },
  });
  // Plays the part of the parent's state. The getter below reads the reactive size, so clearing
  // the set or adding to it closes or opens the same mounted dialog.
  const open = new SvelteSet(['dialog']);
  document.body.replaceChildren();
  show(NewInstanceDialog, {
    get isOpen() {
      return open.size > 0;
    },
    defaultMinecraftVersion: '1.21.4',
    onClose: () => open.clear(),
  });
  await fakeApi.settled();
  flushSync();
  press('Launch after install');
  press('Create Instance');
  press('Cancel');
  flushSync();
  open.add('dialog');
  flushSync();
  // The reopened dialog has to be usable again while the first create call is still pending.
  await vi.waitFor(() => expect(findButton('Create Instance')?.disabled).toBe(false));
  finish[0]!();
  await fakeApi.settled();
  flushSync();
  // If the late answer had called `onClose`, the set would be empty here.
  expect(open.size).toBe(1);
  expect(fakeApi.calls('game.launch')).toEqual([[created.id]]);
});

// The raw error is the same in both cases, so the difference between the texts has to come from
// the code.
test.each([
  ['MANIFEST_FETCH_FAILED', 'Couldn’t reach the Minecraft servers'],
  ['IO_ERROR', 'Couldn’t create the instance: Could not write files to disk.'],
] as const)('%s is explained, and the dialog stays open', async (code, text) => {
  fakeApi.answer({
    instances: { create: () => ({ success: false, code, error: 'ENOSPC' }) },
  });
  await create();
  // Straight apostrophes are turned into curly ones, so that the text compares equal to the table
  // whichever it uses.
  const shown = document.querySelector('[role=alert]')!.textContent.replaceAll("'", '’');
  expect(shown).toContain(text);
  expect(events).toEqual([]);
  expect(findButton('Create Instance')?.disabled).toBe(false);
});

// Each row holds what happens after the creation and the launches expected by then, as lists of
// arguments: `[[id]]` is one launch, `[]` is none.
test.each([
  ['starts after its installation', () => end(created.id), [[created.id]]],
  ['waits for its own installation', () => end('another'), []],
  [
    'doesn’t start after a failure, even when it is installed later',
    () => {
      fakeApi.fire('instance:installation-error', {
        instanceId: created.id,
        instanceName: '',
        error: 'offline',
      });
      // This completion has the right id, so it would launch the game if the error had left the
      // listener in place.
      end(created.id);
    },
    [],
  ],
])('with "Launch after install", the game %s', async (_name, happen, launches) => {
  press('Launch after install');
  await create();
  happen();
  await fakeApi.settled();
  expect(fakeApi.calls('game.launch')).toEqual(launches);
  // Whatever still waits would start in the next test.
  end(created.id);
  await fakeApi.settled();
});

test('a list of versions that could not be had is asked for again', async () => {
  // Read anew on each call, so that setting it to false later is enough for the retry to succeed.
  let isDown = true;
  const { getVanilla } = sampleAnswers.versions;
  fakeApi.answer({
    versions: {
      getVanilla: () => {
        if (isDown) throw new Error('http-5xx: the list is down');
        return getVanilla();
      },
    },
  });
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // Back online, the dialog asks anew.
  fakeApi.setOnline(false);
  flushSync();
  fakeApi.setOnline(true);
  flushSync();
  await fakeApi.settled();
  flushSync();
  expect(document.querySelector('[role=alert]')?.textContent).toContain('Minecraft servers');
  expect(findButton('Create Instance')?.disabled).toBe(true);
  isDown = false;
  press('Try Again');
  await fakeApi.settled();
  flushSync();
  expect(document.querySelector('[role=alert]')).toBeNull();
  expect(findButton('Create Instance')?.disabled).toBe(false);
});

test('without a network, instances can be created as long as the versions are known', async () => {
  const open = async () => {
    document.body.replaceChildren();
    show(NewInstanceDialog, { isOpen: true, defaultMinecraftVersion: '1.21.4' });
    await fakeApi.settled();
    flushSync();
  };
  const notice = () => document.querySelector('[role=status]')?.textContent;
  vi.spyOn(console, 'error').mockImplementation(() => {});

  // Being offline is not enough for a notice: the version lists are still answered, so creating
  // stays possible.
  fakeApi.setOnline(false);
  await open();
  expect(notice()).toBeUndefined();
  expect(findButton('Create Instance')?.disabled).toBe(false);

  const { getVanilla } = sampleAnswers.versions;
  const fail = () => {
    throw new Error('offline: the list was never loaded');
  };
  // Now the list itself is missing as well, and a newly opened dialog has no version to create an
  // instance from.
  fakeApi.answer({ versions: { getVanilla: fail } });
  await open();
  expect(notice()).toContain("You're offline");
  expect(findButton('Create Instance')?.disabled).toBe(true);

  fakeApi.answer({ versions: { getVanilla } });
  // Coming back online has to reload the list by itself: nothing is pressed here, unlike in the
  // test above.
  fakeApi.setOnline(true);
  await fakeApi.settled();
  flushSync();
  expect(findButton('Create Instance')?.disabled).toBe(false);
});

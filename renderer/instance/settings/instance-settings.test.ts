/*
 * Tests the settings dialog from the outside: it is mounted once per test with a fake API, opened
 * through its store, and operated by the text of its buttons. Most results are read from the
 * recorded API calls, from the alert store and from whether the dialog is still open. The stores
 * are shared by all tests here, so they are reset after each one. Answers given inside a test must
 * be set before the step that requests them, since the dialog loads its data when an instance is
 * opened.
 */
import { flushSync } from 'svelte';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { ModpackLink } from '../../../bridge/records/content.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { alertDialogStore } from '../../base/alerts/alert-dialog-store.svelte.ts';
import { fakeApi } from '../../base/testing/fake-api.ts';
import { sampleInstance } from '../../base/testing/sample-records.ts';
import { findButton, press, settled, show } from '../../base/testing/shown-components.ts';
import { gameStore } from '../../library/games/game-store.svelte.ts';
import VersionChangeConfirmDialog from '../../library/instances/VersionChangeConfirmDialog.svelte';
import { instanceSettingsDialogStore } from './instance-settings-dialog-store.svelte.ts';
import InstanceSettingsDialog from './InstanceSettingsDialog.svelte';

/**
 * The version id equals the one that fabricBuild('0.16', '1.21.4') makes, so the installed build
 * is found among the listed ones.
 */
const FABRIC = {
  gameType: 'fabric',
  minecraftVersion: '1.21.4',
  versionId: 'fabric-0.16-1.21.4',
} as const;

/**
 * For example, '0.16' and '1.20.1' give the id "fabric-0.16-1.20.1", which a later test expects in
 * the call that changes the version.
 */
const fabricBuild = (loader: string, minecraft: string) => ({
  id: `fabric-${loader}-${minecraft}`,
  type: 'release' as const,
  url: '',
  time: '',
  releaseTime: '',
  minecraft,
  mcversion: minecraft,
  loader,
  recommended: false,
  installMethod: 0 as const,
});

beforeEach(() => {
  // Some tests make requests fail on purpose, and the code under test logs those failures.
  vi.spyOn(console, 'error').mockImplementation(() => {});
  fakeApi.answer({
    versions: {
      getModded: (gameType) =>
        gameType === 'fabric'
          ? {
              supportedVersions: ['1.21.4', '1.20.1'],
              versions: [fabricBuild('0.16', '1.21.4'), fabricBuild('0.16', '1.20.1')],
            }
          : { supportedVersions: [], versions: [] },
      // Needed by the case of a client that is on disk only, whose version id is this name.
      getLocal: () => [
        { id: 'My client', type: 'custom', url: 'local:My client', time: '', releaseTime: '' },
      ],
    },
  });
  // The dialog is mounted while no instance is open. Each test then opens one through the store.
  show(InstanceSettingsDialog, {});
});
afterEach(() => {
  // The stores are module-wide objects, so an open dialog, an alert or a running game would
  // otherwise carry over into the next test.
  instanceSettingsDialogStore.close();
  alertDialogStore.close();
  gameStore.runningInstances.clear();
});

async function open(fields: Partial<InstanceRecord> = {}, section?: string): Promise<void> {
  instanceSettingsDialogStore.open(sampleInstance(fields));
  // The dialog must be rendered before a section can be pressed. The wait at the end then lets the
  // loads finish.
  flushSync();
  if (section) press(section);
  await settled();
}

async function save(): Promise<void> {
  press('Save changes');
  await settled();
}

test('what was edited in any section is stored, and the dialog closes', async () => {
  await open({ dns: true }, 'Java & Memory');
  press('6 GB');
  press('Window');
  press('1280×720');
  await save();
  // 6 GB is 6 × 1024 = 6144 MB. The untouched `dns` is missing, which shows that the patch holds
  // edited fields only.
  expect(fakeApi.calls('instances.update')).toEqual([
    ['meadow', { memoryMax: 6144, resolution: { width: 1280, height: 720, fullscreen: false } }],
  ]);
  expect(instanceSettingsDialogStore.isOpen).toBe(false);
});

test('an instance can be removed in its settings without its files', async () => {
  await open();
  press('Delete Instance Permanently remove this instance and its files');
  // The question opens on top of the settings, so it is the last dialog in the document.
  const question = [...document.querySelectorAll('[role=dialog]')].at(-1)!;
  const field = question.querySelector('input')!;
  field.value = 'Meadow';
  // Setting `value` from code fires no event, so the field's binding would not notice the name
  // without this one.
  field.dispatchEvent(new Event('input', { bubbles: true }));
  // This click is what makes the expected second argument false, so that the files are kept.
  question.querySelector('label')!.click();
  flushSync();
  press('Remove Instance');
  await settled();
  expect(fakeApi.calls('instances.delete')).toEqual([['meadow', false]]);
});

test('once the mods of a modpack may be updated, their updates are looked for', async () => {
  await open({ modpackInfo: { projectId: 'skyforge', versionId: '1', source: 'modrinth' } });
  document.querySelector<HTMLElement>('[role=switch]')!.click();
  await save();
  expect(fakeApi.calls('content.updates.check')).toEqual([['meadow', true]]);
});

test('the memory slider doesn’t cut a large value on a machine with much memory', async () => {
  // 24,576 MB is 24 GB, well below the total of 65,536 MB. A range input limits its value to its
  // maximum, so a maximum that is too low would show up in the value read below.
  const memory = { totalMB: 65_536, autoMB: 4096, minMB: 1024 };
  fakeApi.answer({ app: { getMemoryInfo: () => memory } });
  await open({ memoryMax: 24_576 }, 'Java & Memory');
  expect(document.querySelector<HTMLInputElement>('input[type=range]')?.value).toBe('24576');
});

// The warning is due when the Minecraft version differs or when the loader is dropped. Adding a
// loader to the same Minecraft version, as in the last row, brings none.
test.each([
  ['fabric', '1.20.1', 'fabric', true],
  ['fabric', '1.21.4', 'vanilla', true],
  ['fabric', '1.21.4', 'fabric', false],
  ['vanilla', '1.21.4', 'fabric', false],
] as const)('%s 1.21.4 to %s %s: worlds change %s', (fromLoader, toMcVersion, toLoader, isTold) => {
  const change = { fromMcVersion: '1.21.4', fromLoader, toMcVersion, toLoader };
  const question = (hasWorlds: boolean) =>
    show(VersionChangeConfirmDialog, {
      ...change,
      hasWorlds,
      isOpen: true,
      onConfirm: () => {},
      onClose: () => {},
    });
  const isShown = () => document.body.textContent.includes('Worlds change for good');
  // Without worlds the warning is absent in all four cases, even where it would otherwise be due.
  question(false);
  expect(isShown()).toBe(false);
  question(true);
  expect(isShown()).toBe(isTold);
});

test('once the modpack is unlinked, another version can be chosen at once', async () => {
  const modpackInfo = { projectId: 'skyforge', versionId: '1', source: 'modrinth' } as const;
  // Only the fields that matter here are given, hence the cast.
  const getModpackLink = () => ({ status: 'linked', name: 'Skyforge' }) as ModpackLink;
  fakeApi.answer({ content: { manifest: { getModpackLink, unlinkModpack: () => true } } });
  await open({ ...FABRIC, modpackInfo }, 'Installation');
  const isLocked = () => document.body.textContent.includes('unlink the modpack');
  expect(isLocked()).toBe(true);
  press('General');
  press('Unlink');
  await settled();
  // The button of the question, not the one that has opened it.
  const buttons = [...document.querySelectorAll('button')];
  buttons.findLast(({ textContent }) => textContent.trim() === 'Unlink')!.click();
  await settled();
  press('Installation');
  // The instance isn't opened again in between: the changed status of the link alone has to lift
  // the lock.
  expect(isLocked()).toBe(false);
});

describe('another version', () => {
  // Runs after the outer setup, so the dialog is already mounted. The one folder makes the
  // instance count as having worlds, which the warning about them depends on.
  beforeEach(async () => {
    const world = { name: 'My Base', isDirectory: true, size: 0, modifiedAt: '' };
    fakeApi.answer({ instances: { listFiles: () => [world] } });
    await open(FABRIC, 'Installation');
    // The button names its list by id in `popovertarget`. The list is opened directly, and then
    // the other version is chosen in it.
    const listId = findButton('Minecraft Version: 1.21.4')!.getAttribute('popovertarget')!;
    document.getElementById(listId)!.showPopover();
    flushSync();
    press('1.20.1');
  });

  test('is kept while other sections are shown, and installed after the settings are stored', async () => {
    press('General');
    press('Installation');
    expect(findButton('Minecraft Version: 1.20.1')).toBeDefined();
    press('Legacy Options');
    await save();
    // With another version chosen, saving only asks first. Nothing is stored until "Apply" is
    // pressed.
    expect(fakeApi.calls('instances.update')).toEqual([]);
    expect(document.body.textContent).toContain('Worlds change for good');
    press('Apply');
    await settled();
    expect(fakeApi.calls('instances.update')).toHaveLength(1);
    expect(fakeApi.calls('instances.changeVersion')).toMatchObject([
      ['meadow', { versionEntry: { id: 'fabric-0.16-1.20.1' } }],
    ]);
    expect(instanceSettingsDialogStore.isOpen).toBe(false);
  });

  test.each([
    [
      'the settings can’t be stored',
      {
        // The message of this error has to reach the alert. The expected number of version changes
        // is 0 here, because a failed store stops the sequence, and 1 in the next case, where the
        // request is made but refused.
        update: () => {
          throw new Error('ENOSPC');
        },
      },
      ['Could not save the settings', 'ENOSPC'],
      0,
    ],
    [
      'it is refused',
      { changeVersion: () => ({ success: false as const, error: 'Instance is installing' }) },
      ['Version change failed', 'Instance is installing'],
      1,
    ],
  ])('keeps the dialog open when %s', async (_name, instances, alert, versionChanges) => {
    fakeApi.answer({ instances });
    await save();
    press('Apply');
    await settled();
    expect([alertDialogStore.title, alertDialogStore.message]).toEqual(alert);
    expect(fakeApi.calls('instances.changeVersion')).toHaveLength(versionChanges);
    expect(instanceSettingsDialogStore.isOpen).toBe(true);
    // The button works again, so the user can retry after either failure.
    expect(findButton('Save changes')?.disabled).toBe(false);
  });

  test('can’t be saved while the game runs', () => {
    // The setup has already chosen 1.20.1, and it is this choice together with the running game
    // that blocks saving.
    fakeGameRuns();
    expect(findButton('Save changes')?.disabled).toBe(true);
    press('Installation');
    expect(document.body.textContent).toContain('Stop the game before changing the version');
  });
});

test('saving with a loader whose versions can’t be loaded shows an error', async () => {
  fakeApi.answer({
    versions: {
      getModded: () => {
        throw new Error('offline');
      },
    },
  });
  await open({}, 'Installation');
  press('Forge');
  // Leaves the section with the loader, so the error has to appear even when saving starts
  // elsewhere.
  press('General');
  await save();
  expect(fakeApi.calls('instances.update')).toEqual([]);
  expect(document.querySelector('[role=alert]')?.textContent).toContain('Forge');
});

// Each of these versions is easily mistaken for a changed one, since it isn't an ordinary entry of
// the loaded lists.
test.each<[string, Partial<InstanceRecord>]>([
  ['a build of the loader that is no longer listed', { ...FABRIC, versionId: 'fabric-0.1-1.21.4' }],
  ['an imported game under a name of its own', { versionId: 'Old profile' }],
  ['a client that lies on disk only', { gameType: 'custom', versionId: 'My client' }],
  ['a default instance', { type: 'latest-release', minecraftVersion: 'latest-release' }],
])('saving the settings doesn’t change the version of %s', async (_name, fields) => {
  await open(fields, 'Installation');
  await save();
  // One update and a closed dialog show that no question was asked. A version taken as changed
  // would leave the dialog open with nothing stored.
  expect(fakeApi.calls('instances.update')).toHaveLength(1);
  expect(instanceSettingsDialogStore.isOpen).toBe(false);
});

test('keys that can’t be saved because the game runs are reported', async () => {
  fakeApi.answer({
    instances: {
      getKeybinds: () => ({
        supported: true,
        categories: [''],
        bindings: [{ id: 'Jump', category: '', defaultKey: 'W', currentKey: 'Q' }],
        foreign: [],
        keys: [],
        labels: {},
      }),
      // The settings themselves are stored without trouble, so only this answer keeps the dialog
      // open.
      saveKeybinds: () => ({ success: false, errorCode: 'instance_running' }),
    },
  });
  await open({}, 'Controls');
  // The key differs from its default, Q instead of W, so resetting leaves a change to save.
  // Without one, the keys would not be sent.
  press('Reset all');
  await save();
  expect(alertDialogStore.title).toBe('Could not save the controls');
  expect(alertDialogStore.message).toContain('Close the game first');
  expect(instanceSettingsDialogStore.isOpen).toBe(true);
});

describe('arguments for Java', () => {
  const fields = () =>
    [...document.querySelectorAll<HTMLInputElement>('li input')].map(({ value }) => value);

  async function stored(): Promise<unknown> {
    await save();
    // Takes the patch from the first update, and throws if there was none.
    const [[, patch]] = fakeApi.calls('instances.update') as [[string, InstanceRecord]];
    return patch.jvmArgs;
  }

  test('are the defaults again once all were removed', async () => {
    await open({ jvmArgs: ['-Xss4M'] }, 'Java & Memory');
    press('Remove argument');
    expect(fields()).toEqual(['-XX:+UseG1GC']);
    // The default is only displayed. It isn't stored as a value of the instance's own.
    expect(await stored()).toBeUndefined();
  });

  test('don’t count while they are empty, and are kept with their blanks', async () => {
    await open({}, 'Java & Memory');
    press('Add argument');
    // The new row is empty and is left out of the arguments, so the defaults still apply.
    expect(document.body.textContent).toContain('Using launcher defaults.');
    const field = document.querySelector<HTMLInputElement>('li:last-child input')!;
    field.value = '-Dname=two words';
    field.dispatchEvent(new Event('input', { bubbles: true }));
    // Leaves a second empty row behind, which must not appear in the stored arguments.
    press('Add argument');
    // Once an argument is added, the default shown above it is stored as well.
    expect(await stored()).toEqual(['-XX:+UseG1GC', '-Dname=two words']);
  });
});

function fakeGameRuns(): void {
  // The key has to be the id of the sample instance, as the game is looked up by it.
  gameStore.runningInstances.set('meadow', {
    instanceId: 'meadow',
    instanceName: 'Meadow',
    state: 'running',
    startTime: 0,
    logBuffer: [],
  });
  flushSync();
}

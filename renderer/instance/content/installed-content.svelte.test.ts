/*
 * Tests the list, the selection, the bulk changes and the row actions of the content tab against a
 * faked back end. Before each test, new objects are wired together for the instance "meadow",
 * while the stores behind them are shared by the whole file. A typical test loads a manifest with
 * `install`, acts on the objects, and then checks the toasts, the selection and the calls that
 * reached `fakeApi`. Others mount a component for an instance from `instancesStore` and read the
 * document.
 */
import { flushSync } from 'svelte';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { until } from '../../../tests/until.ts';
import type { ContentItem } from '../../../bridge/records/content.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { fakeApi } from '../../base/testing/fake-api.ts';
import {
  sampleContentItem,
  sampleInstance,
  sampleProjectVersion,
} from '../../base/testing/sample-records.ts';
import { findButton, settled, show } from '../../base/testing/shown-components.ts';
import { toastStore } from '../../base/toasts/toast-store.svelte.ts';
import { contentStore } from '../../discover/content-store.svelte.ts';
import { contentUpdatesStore } from '../../discover/content-updates-store.svelte.ts';
import { dependentsWarningStore } from '../../discover/install/dependents-warning-store.svelte.ts';
import { downloadsStore } from '../../library/downloads/downloads-store.svelte.ts';
import { instancesStore } from '../../library/instances/instances-store.svelte.ts';
import { openInstanceFolder } from '../../library/instances/open-instance-folder.ts';
import { m } from '../../messages/messages.ts';
import { BulkChanges } from './bulk-changes.svelte.ts';
import { ContentSelection, selectRange } from './content-selection.svelte.ts';
import ContentRow from './ContentRow.svelte';
import InstanceContentTab from './InstanceContentTab.svelte';
import { InstalledList } from './installed-list.svelte.ts';
import { RowActions } from './row-actions.svelte.ts';

let instance: InstanceRecord;
let list: InstalledList;
let selection: ContentSelection;
let changes: BulkChanges;
let actions: RowActions;

// The list gets a function and not the record, so a test can replace `instance` before it reads
// the list. Updates and toasts live in shared stores, so those of an earlier test are removed
// here.
beforeEach(() => {
  instance = sampleInstance({ gameType: 'fabric' });
  list = new InstalledList(() => instance);
  selection = new ContentSelection(list);
  changes = new BulkChanges('meadow', selection, () => false);
  actions = new RowActions('meadow', { list, selection, isLocked: () => false });
  contentUpdatesStore.modUpdates.clear();
  for (const { id } of toastStore.items) toastStore.dismiss(id);
});

/** Each with a project of its own, unless the fields say otherwise. */
function item(name: string, fields: Partial<ContentItem> = {}): ContentItem {
  // `fields` comes last and so wins. The file name follows from the name, which lets two copies of
  // one project differ in their paths.
  return sampleContentItem({ name, projectId: name, filename: `${name}.jar`, ...fields });
}

/**
 * Installs nothing: it makes the back end answer with this manifest and loads it into
 * `contentStore`. `isLinked` adds the modpack link without which the list puts all items in the
 * user's section.
 */
async function install(content: ContentItem[], isLinked = false): Promise<void> {
  const modpackLink = isLinked ? ({ status: 'linked' } as never) : undefined;
  fakeApi.answer({
    content: { manifest: { get: () => ({ schemaVersion: 1, content, modpackLink }) } },
  });
  await contentStore.loadManifest('meadow');
}

const names = (items: readonly ContentItem[]) => items.map(({ name }) => name);
/**
 * A toast without a body becomes an array of one, so the expected values also tell whether a body
 * was there.
 */
const toasts = () => toastStore.items.map(({ title, body }) => (body ? [title, body] : [title]));

describe('the list', () => {
  test('begins with incompatible and outdated mods, and keeps the order otherwise', async () => {
    const mods = [
      item('fine'),
      item('for-forge', { loaders: ['forge'] }),
      item('old-game', { gameVersions: ['1.12.2'] }),
      item('pack', { contentType: 'resourcepack', gameVersions: ['1.12.2'] }),
      item('outdated'),
    ];
    await install(mods);
    // Takes the fifth item, "outdated", as the one with a newer version.
    const [, , , , mod] = mods as [ContentItem, ContentItem, ContentItem, ContentItem, ContentItem];
    const update = { mod, latestVersion: sampleProjectVersion() };
    // The list looks updates up by the id of its instance and then by file path, so both the key
    // and `mod` have to match what is installed.
    contentUpdatesStore.modUpdates.set('meadow', [
      { ...update, source: 'modrinth', contentType: 'mod' },
    ]);
    // The first three have the wrong loader, the wrong game version and an update, and keep their
    // order among themselves. "pack" names the same old game version as "old-game", but only mods
    // are checked for that, so it stays behind "fine".
    expect(names(list.items)).toEqual(['for-forge', 'old-game', 'outdated', 'fine', 'pack']);
  });

  test('finds an item by its name, its file or its author', async () => {
    await install([
      item('a', { author: 'Marlowe' }),
      item('b', { filename: 'MARLOWE.jar' }),
      item('c'),
    ]);
    // Matches the author of "a" and the file name of "b", although their case differs.
    list.searchText = 'marlo';
    expect(names(list.items)).toEqual(['a', 'b']);
  });

  test('of a modpack has two sections, of which a closed one shows nothing', async () => {
    const ofPack = { origin: 'modpack' } as const;
    await install([item('own'), item('theirs', ofPack)], true);
    // Both sections have an item at this point, so closing one takes effect.
    list.toggleSection('modpack');
    expect(names(list.shownItems)).toEqual(['own']);
    // The search empties the user's section. With only one section left, `collapsed` is ignored,
    // and the item shows although its section is still closed.
    list.searchText = 'theirs';
    expect(names(list.shownItems)).toEqual(['theirs']);
  });

  test('of a vanilla instance has no place for mods, unless it holds one', async () => {
    instance = sampleInstance({ gameType: 'vanilla' });
    await install([item('pack', { contentType: 'resourcepack' })]);
    // With no mod installed, the type "mod" is restricted, and it is the only one chosen. Choosing
    // resource packs as well ends that, since one chosen type that loads is enough.
    list.toggleType('mod');
    expect(list.isUnsupported).toBe(true);
    list.toggleType('resourcepack');
    expect(names(list.items)).toEqual(['pack']);

    // The new list starts without chosen types. The record is still a vanilla one, but a mod is
    // now counted, and that outweighs the record.
    list = new InstalledList(() => instance);
    await install([item('mod')]);
    expect(list.isRestricted('mod')).toBe(false);
  });
});

describe('the selection', () => {
  // Each row holds the anchor, the clicked key and the expected range. From "c" to "b" the indexes
  // 2 and 1 are sorted to 1 and 2, so the range keeps the order of the list. A key that isn't
  // found has the index -1, which sorts first and makes the range empty.
  test.each([
    ['a', 'c', ['a', 'b', 'c']],
    ['c', 'b', ['b', 'c']],
    ['b', 'b', ['b']],
    ['gone', 'b', []],
    [undefined, 'b', []],
  ])('a range from %s to %s', (from, to, range) => {
    expect(selectRange(['a', 'b', 'c', 'd'], from, to)).toEqual(range);
  });

  test('takes only the chosen one of two copies of a mod', async () => {
    // Both have the same project, so only their paths tell them apart.
    const copies = ['new', 'old'].map((name) => item(name, { projectId: 'doubled' }));
    await install(copies);
    selection.toggle(copies[1]!, { toHere: false });
    expect(names(selection.items)).toEqual(['old']);
  });

  test('of all means what the search shows; what it hides stays selected', async () => {
    const items = [item('apple'), item('pear'), item('plum')];
    await install(items);
    selection.toggle(items[0]!, { toHere: false });
    // Only "plum" is on show now. Selecting all adds it to the hidden "apple": two selected minus
    // one on show gives a `hiddenCount` of 1.
    list.searchText = 'plu';
    selection.toggleShown();
    expect(names(selection.items)).toEqual(['apple', 'plum']);
    expect([selection.hiddenCount, selection.shown]).toEqual([1, 'all']);
    // Everything on show is selected, so this call unselects it, and "apple" stays because it is
    // hidden.
    selection.toggleShown();
    expect(names(selection.items)).toEqual(['apple']);
  });

  test('never takes a world, neither with all nor in a range', async () => {
    const items = [item('a'), item('island', { contentType: 'world' }), item('b')];
    await install(items);
    selection.toggleShown();
    // `shown` counts only items that can be selected, so it is "all" even though the world is
    // listed and not selected.
    expect([names(selection.items), selection.shown]).toEqual([['a', 'b'], 'all']);
    selection.clear();
    // The click on the world is ignored and leaves no anchor. The next one sets the anchor at "a",
    // and the range to "b" passes over the world between them.
    selection.toggle(items[1]!, { toHere: false });
    selection.toggle(items[0]!, { toHere: false });
    selection.toggle(items[2]!, { toHere: true });
    expect(names(selection.items)).toEqual(['a', 'b']);
  });

  test('stays with an item that is switched off', async () => {
    const mod = item('mod');
    await install([mod]);
    selection.toggle(mod, { toHere: false });
    // Switching an item off changes its path, and the selection is stored by path. The item stays
    // selected only if its new path gets into the selection.
    const off = { ...mod, enabled: false, filePath: `${mod.filePath}.disabled` };
    fakeApi.answer({
      content: {
        mods: { toggle: () => ({ success: true }) },
        manifest: { get: () => ({ schemaVersion: 1, content: [off] }) },
      },
    });
    await actions.toggle(mod);
    expect(selection.items).toEqual([off]);
  });
});

test('an instance isn’t called empty while its files are still looked through', async () => {
  const looked = Promise.withResolvers<void>();
  const content = { schemaVersion: 1, content: [] };
  // Stays pending until the test resolves `looked`, while `get` answers at once with no content.
  // That holds the tab in the state between the two answers.
  const refresh = async () => {
    await looked.promise;
    return { manifest: content } as never;
  };
  fakeApi.answer({ content: { manifest: { get: () => content, refresh } } });
  await instancesStore.initialize();
  show(InstanceContentTab, { instanceId: 'redstone' });
  const text = () => {
    flushSync();
    return document.body.textContent;
  };
  // Waits for the call first; otherwise the next check could pass before the look through the
  // files has even begun.
  await until(() => expect(fakeApi.calls('content.manifest.refresh')).toHaveLength(1));
  expect(text()).not.toContain(m.content_empty_title_all());
  looked.resolve();
  await until(() => expect(text()).toContain(m.content_empty_title_all()));
});

test('mods stay listed while their instance is installed again, and are checked afterwards', async () => {
  const get = () => ({ schemaVersion: 1, content: [item('Chainwork')] });
  fakeApi.answer({ content: { manifest: { get } } });
  await instancesStore.initialize();
  // Marks the instance as being installed before the tab opens.
  downloadsStore.setInstanceDownloadName('with-friends', 'With friends');
  show(InstanceContentTab, { instanceId: 'with-friends' });
  await settled();
  expect(names(contentStore.installedContent)).toEqual(['Chainwork']);
  // Counts looks through the files and checks for updates. Both stay at 0 during the installation,
  // and its end sets off one of each.
  const looks = () => [
    fakeApi.calls('content.manifest.refresh').length,
    fakeApi.calls('content.updates.check').length,
  ];
  expect(looks()).toEqual([0, 0]);
  downloadsStore.removeInstanceDownload('with-friends');
  await settled();
  expect(looks()).toEqual([1, 1]);
});

test('who comes back from the folder finds his new mod, but not while something installs', async () => {
  const looks = () => fakeApi.calls('content.manifest.refresh').length;
  await instancesStore.initialize();
  show(InstanceContentTab, { instanceId: 'skyforge' });
  // Opening the tab looks through the files once, so the focus after the visit to the folder makes
  // it 2.
  await until(() => expect(looks()).toBe(1));
  await settled();
  await openInstanceFolder('skyforge');
  window.dispatchEvent(new Event('focus'));
  await settled();
  expect(looks()).toBe(2);
  downloadsStore.setInstanceDownloadName('skyforge', 'Skyforge');
  window.dispatchEvent(new Event('focus'));
  await settled();
  expect(looks()).toBe(2);
  // The downloads store is shared, so the entry would otherwise remain for later tests.
  downloadsStore.removeInstanceDownload('skyforge');
});

// The button needs both an instance that loads mods and a file directly in the mods folder; the
// second and third rows each lack one of these.
test.each([
  ['fabric', 'mods/mod.jar', true],
  ['fabric', 'mods/old/mod.jar', false],
  ['vanilla', 'mods/mod.jar', false],
] as const)('with %s another version of %s is offered: %s', (gameType, filePath, offered) => {
  const row = { item: item('mod', { filePath }), list, selection, actions, isLocked: false };
  show(ContentRow, { ...row, instance: sampleInstance({ gameType }) });
  expect(findButton(m.mods_change_version()) !== undefined).toBe(offered);
});

test('a mod in a folder that the game ignores is shown with that folder', () => {
  const row = { instance: sampleInstance({ gameType: 'fabric' }), list, selection, actions };
  const textOf = (filePath: string) => {
    show(ContentRow, { ...row, item: item('mod', { filePath }), isLocked: false });
    return [...document.querySelectorAll('[role="group"]')].at(-1)?.textContent;
  };
  expect(textOf('mods/old/mod.jar')).toContain('mods/old');
  // The item's own name is "mod", which doesn't contain "mods", so a match could only come from
  // the folder.
  expect(textOf('mods/mod.jar')).not.toContain('mods');
});

test('an item that can’t be deleted or switched says why', async () => {
  const mod = item('mod');
  await install([mod]);
  // The first error is shown word for word, while the code "instance_running" is turned into a
  // sentence for the user.
  const failWith = (error: string) => () => ({ success: false as const, error });
  const [remove, toggle] = [failWith('No rights'), failWith('instance_running')];
  fakeApi.answer({ content: { mods: { remove, toggle } } });
  await actions.delete(mod, { isSure: true });
  await actions.toggle(mod);
  expect(toasts()).toEqual([
    ['Delete failed', 'No rights'],
    ['Couldn\'t enable or disable "mod"', 'The game has this file open. Stop the game first.'],
  ]);
});

test('a double click with Shift on "Delete" leaves the other copy of the mod', async () => {
  const copies = ['new', 'old'].map((name) => item(name, { projectId: 'library' }));
  await install(copies);
  // Both calls start before either is awaited, as with a double click. A second removal could hit
  // the other copy, which belongs to the same project.
  const presses = [1, 2].map(() => actions.delete(copies[0]!, { isSure: true }));
  await Promise.all(presses);
  expect(fakeApi.calls('content.mods.remove')).toHaveLength(1);
});

test('a world is never deleted without a question', async () => {
  const world = item('island', { contentType: 'world' });
  await install([world]);
  // `isSure` skips the question for other content, but here it only fills `toDelete`. The removal
  // is sent once `confirmDelete` is called.
  await actions.delete(world, { isSure: true });
  expect(fakeApi.calls('content.mods.remove')).toEqual([]);
  expect(actions.toDelete).toEqual(world);
  await actions.confirmDelete();
  expect(fakeApi.calls('content.mods.remove')).toHaveLength(1);
});

describe('several items at once', () => {
  test('disabling a selection changes only its enabled items, and ends the selection', async () => {
    await install([item('on'), item('off', { enabled: false })]);
    selection.toggleShown();
    await changes.setEnabled(false);
    // Takes the second argument of the first call, which is the list of items sent.
    const [[, sent]] = fakeApi.calls('content.bulk.setEnabled') as [[string, ContentItem[]]];
    expect(sent.map(({ filePath }) => filePath)).toEqual(['mods/on.jar']);
    expect(toasts()).toEqual([['Disabled 1 items']]);
    // "off" was selected but not sent. It is unselected all the same, since a result without
    // failures clears the whole selection.
    expect(selection.items).toEqual([]);
    expect(selection.isOn).toBe(false);
  });

  // One row for each way to fail: the whole request is turned down, every item fails, or only "b"
  // does. The first two leave the selection alone; the last keeps just "b", found by its file
  // name.
  test.each([
    [
      { ok: 0, failed: [], errorCode: 'instance_running' },
      ['Close the game before changing content in bulk'],
      ['a', 'b'],
    ],
    [{ ok: 0, failed: [failure('a'), failure('b')] }, ['Bulk action failed', 'EBUSY'], ['a', 'b']],
    [{ ok: 1, failed: [failure('b')] }, ['Deleted 1 items', '1 succeeded, 1 failed'], ['b']],
  ] as const)('what failed stays selected: %o', async (result, toast, left) => {
    await install([item('a'), item('b')]);
    selection.toggleShown();
    fakeApi.answer({ content: { bulk: { remove: () => result as never } } });
    await changes.askToDelete();
    // Neither item is needed by another, so the plain question opens and `delete` has to be called
    // separately.
    expect(changes.question).toBe('delete');
    await changes.delete();
    expect(toasts()).toEqual([toast]);
    expect(names(selection.items)).toEqual(left);
  });

  // A function declaration is hoisted, so the table above can call it while the tests are being
  // collected. The file name has to match that of `item`, since failures are matched by it.
  function failure(name: string) {
    return { projectId: name, name, filename: `${name}.jar`, error: 'EBUSY' };
  }

  test('a copy tells what the other instance had already', async () => {
    await install([item('a'), item('b')]);
    selection.toggleShown();
    fakeApi.answer({
      content: { bulk: { copyToInstance: () => ({ ok: 1, failed: [], skipped: [failure('b')] }) } },
    });
    // No instance with this id is known, so the first title ends without a name. The skipped item
    // doesn't count as a failure and gets a notice of its own.
    await changes.copyTo('elsewhere');
    expect(toasts()).toEqual([['Copied 1 items to '], ['1 already installed and were skipped']]);
  });
});

test('a copy to an instance whose folder was renamed tells which is missing', async () => {
  const moved = sampleInstance({ id: 'moved', directory: '/games/moved' });
  const code = 'INSTANCE_FOLDER_MISSING';
  // The code selects the explanation, and the folder in it comes from the target's record, not
  // from the back end's answer.
  const failed = [{ projectId: 'a', name: 'a', filename: 'a.zip', error: 'gone', code }];
  fakeApi.answer({
    instances: { initialize: () => [moved] },
    content: { bulk: { copyToInstance: () => ({ ok: 0, failed }) } },
  });
  await instancesStore.initialize();
  await install([item('a', { contentType: 'resourcepack' })]);
  selection.toggleShown();
  await changes.copyTo('moved');
  const reason = expect.stringMatching(/^This instance's folder is gone:\n\/games\/moved\n/);
  expect(toasts()).toEqual([['Bulk action failed', reason]]);
  // There is much to read.
  expect(toastStore.items[0]?.durationMs).toBeGreaterThan(10_000);
});

test('mods are not copied to where nothing loads them', async () => {
  const plain = sampleInstance({ id: 'plain', name: 'Plain' });
  fakeApi.answer({
    instances: { initialize: () => [plain] },
    content: { bulk: { copyToInstance: () => ({ ok: 1, failed: [], skipped: [] }) } },
  });
  await instancesStore.initialize();
  await install([item('mod'), item('pack', { contentType: 'resourcepack' })]);
  selection.toggleShown();
  await changes.copyTo('plain');
  // Only the pack is sent. The notice about mods comes first, because they are left out before the
  // request starts.
  expect(fakeApi.calls('content.bulk.copyToInstance')).toMatchObject([
    ['meadow', 'plain', [{ projectId: 'pack' }]],
  ]);
  expect(toasts()).toMatchObject([['Mods Not Supported', {}], ['Copied 1 items to Plain']]);
});

describe('deleting a mod that others need', () => {
  const needsLibrary = {
    dependencies: [{ projectId: 'library', type: 'required', installed: true }],
  } as const;

  // The store is shared, so a question left open by an earlier test is closed first.
  beforeEach(() => dependentsWarningStore.cancel());

  test('asks first, and names the others', async () => {
    const library = item('library');
    await install([
      library,
      item('user', needsLibrary as never),
      item('off', { ...(needsLibrary as object), enabled: false }),
    ]);
    // Not awaited yet: the call can't finish before the question is answered. `isSure` doesn't
    // skip this question.
    const deleted = actions.delete(library, { isSure: true });
    await vi.waitUntil(() => dependentsWarningStore.isOpen);
    // "off" needs the library too, but it is disabled and so isn't named.
    expect(names(dependentsWarningStore.payload!.dependents)).toEqual(['user']);
    dependentsWarningStore.answer(false);
    await deleted;
    expect(fakeApi.calls('content.mods.remove')).toEqual([]);
  });

  test('doesn’t ask if the others go too, or another copy stays', async () => {
    const copies = ['new', 'old'].map((name) => item(name, { projectId: 'library' }));
    const user = item('user', needsLibrary as never);
    await install([...copies, user]);
    // "new" still provides the project after this, so "user" loses nothing. The path in the call
    // tells the back end which copy to remove.
    await actions.delete(copies[1]!, { isSure: true });
    expect(fakeApi.calls('content.mods.remove')).toEqual([
      ['meadow', 'library', 'modrinth', 'mods/old.jar'],
    ]);
    // Now "user" is selected along with the library, so nothing that stays needs it. The plain
    // question opens instead of the warning.
    selection.toggleShown();
    await changes.askToDelete();
    expect(changes.question).toBe('delete');
  });
});

/*
 * Tests the state classes behind the settings, and the storage page as a mounted component, with
 * `fakeApi` in place of the real bridge. A test sets answers by `fakeApi.answer`, lets pending
 * calls end with `settled`, and then reads the object's state or the calls that were recorded. An
 * answer that throws plays a failed request, and `fakeApi.fire` plays an event from outside.
 * Managers that are opened return a function that the test calls at its end to stop them.
 */
import { flushSync } from 'svelte';
import { beforeEach, expect, test } from 'vitest';
import type { JavaDeleteResult } from '../../bridge/records/java.ts';
import type { StorageSummary } from '../../bridge/records/storage.ts';
import { until } from '../../tests/until.ts';
import { alertDialogStore } from '../base/alerts/alert-dialog-store.svelte.ts';
import { fakeApi } from '../base/testing/fake-api.ts';
import { press, settled, show } from '../base/testing/shown-components.ts';
import { downloadsStore } from '../library/downloads/downloads-store.svelte.ts';
import { formatLastChecked } from './about/last-checked.ts';
import { DefaultOptions } from './default-options.svelte.ts';
import { JavaManager } from './java/java-manager.svelte.ts';
import { LauncherSettings } from './launcher-settings.svelte.ts';
import { MalwareScan } from './privacy/malware-scan.svelte.ts';
import { StorageOverview } from './storage/storage-overview.svelte.ts';
import StorageSettings from './storage/StorageSettings.svelte';

beforeEach(() => {
  // The store is one object for the whole file, so downloads left by one test would still be there
  // in the next.
  downloadsStore.instanceDownloads.clear();
});

function refuse(): never {
  // The return type `never` fits wherever an answer is expected, so the same function can refuse
  // both reads and writes.
  throw new Error('offline: no');
}

test('a switch whose change was not stored shows the old state again', async () => {
  const settings = new LauncherSettings();
  // `before` must be read after the load. Otherwise it could be the value shown until the settings
  // are there, and the last check would compare with the wrong state.
  await fakeApi.settled();
  const before = settings.isOn('minimizeToTray');
  fakeApi.answer({ settings: { set: refuse } });
  expect(await settings.set({ minimizeToTray: !before })).toBe(false);
  expect(settings.isOn('minimizeToTray')).toBe(before);
});

test('default options send only what was changed, also when they could not be read', async () => {
  // Reading fails but storing works. The options then have no stored values to build on, so
  // sending a whole object would overwrite settings that were never seen.
  fakeApi.answer({ settings: { getAll: refuse, set: () => {} } });
  const options = new DefaultOptions();
  await fakeApi.settled();
  options.setText('envVars', 'A=1\n');
  // Text of blanks only counts as no command, and is expected below as undefined.
  options.setText('wrapperCommand', '  ');
  // The quotes hold `-Dname=a b` together as one argument and are not part of it, so two arguments
  // are expected.
  options.jvmArgs.setText('-Xss2M "-Dname=a b"');
  await fakeApi.settled();
  const changes = fakeApi.calls('settings.set').map(([change]) => change);
  expect(changes.slice(-3)).toEqual([
    { defaultOptions: { envVars: 'A=1\n' } },
    { defaultOptions: { wrapperCommand: undefined } },
    { defaultOptions: { jvmArgs: ['-Xss2M', '-Dname=a b'] } },
  ]);
  // `toEqual` ignores keys whose value is undefined, so it would accept an empty object as well.
  // This makes sure that the key itself is sent, as a change that clears the command.
  expect(changes.at(-2)).toHaveProperty('defaultOptions.wrapperCommand');
});

test('runtimes of one major version are one row, and a retry goes on with what is missing', async () => {
  // Both are major version 17 and so belong in one row, although their names and full versions
  // differ.
  const versions: Record<string, string> = { 'java-a': '17.0.1', 'java-b': '17.0.9+7' };
  // Grows with each successful install, so that `getInstalled` answers with the state of that
  // moment.
  const installed = new Set<string>();
  let fails = true;
  fakeApi.answer({
    java: {
      getInstalled: () => [...installed],
      getAvailable: () => Object.keys(versions),
      getAllComponents: () => Object.keys(versions),
      getInstalledVersion: (component) => versions[component] ?? null,
      getInfo: (component) => ({
        manifest: { sha1: '', size: 1, url: '' },
        version: { name: versions[component]!, released: '' },
      }),
      getProvider: () => 'zulu',
      install: (component) => {
        // java-a is refused until the test sets `fails` to false, while java-b installs at the
        // first try.
        if (component === 'java-a' && fails) {
          return { success: false, error: 'blocked', antivirusSuspected: true };
        }
        installed.add(component);
        return { success: true };
      },
    },
  });
  const java = new JavaManager();
  const close = java.open();
  await fakeApi.settled();
  const [row] = java.rows;
  expect(java.rows).toHaveLength(1);

  await row!.installAll(['java-b', 'java-a']);
  // The row ends half installed. Its version comes from java-b, whose '17.0.9+7' is shown without
  // the part after the plus sign.
  expect(row).toMatchObject({ installed: ['java-b'], version: '17.0.9', provider: 'zulu' });
  // The error text is only 'blocked', so this word must come from the flag `antivirusSuspected`.
  expect(row!.failure).toContain('antivirus');
  // No event ends a row whose request was refused.
  expect(downloadsStore.getInstanceDownload('java-a')).toBeUndefined();

  fails = false;
  await row!.retry();
  // java-a comes first although it was installed last, so the order in the row isn't the order of
  // installing. The old failure is gone as well.
  expect(row).toMatchObject({ installed: ['java-a', 'java-b'], failure: undefined });
  close();
});

test('a Java runtime that can’t be downloaded without a network says so', async () => {
  fakeApi.answer({
    java: {
      getInstalled: () => [],
      getAvailable: () => ['java-a'],
      getAllComponents: () => ['java-a'],
      getInfo: () => ({
        manifest: { sha1: '', size: 1, url: '' },
        version: { name: '17.0.1', released: '' },
      }),
      // The error text says nothing about the connection. The advice expected below has to come
      // from the reason 'network' in `failure`.
      install: () => ({
        success: false,
        error: 'fetch failed',
        failure: {
          scope: 'java',
          failed: 1,
          reasons: [{ reason: 'network', count: 1 }],
          files: [],
        },
      }),
    },
  });
  const java = new JavaManager();
  const close = java.open();
  await fakeApi.settled();
  await java.rows[0]!.install();
  expect(java.rows[0]!.failure).toContain('Check your internet connection');
  close();
});

test('a runtime that a game uses stays, says why, and keeps its source', async () => {
  const running = { success: false, error: 'Instance is running', errorCode: 'instance_running' };
  fakeApi.answer({
    java: {
      getInstalled: () => ['java-a'],
      getAvailable: () => ['java-a'],
      getAllComponents: () => ['java-a'],
      getInstalledVersion: () => '17.0.1',
      getProvider: () => 'mojang',
      getSourcePreferences: () => ({}),
      // The fields of `running` have the wide types boolean and string, which the cast narrows to
      // the result type.
      delete: () => running as JavaDeleteResult,
    },
  });
  const java = new JavaManager();
  const close = java.open();
  await fakeApi.settled();
  const row = java.rows[0]!;
  // Choosing a source succeeds even though `delete` would refuse, as this stores a preference and
  // leaves the installed runtime alone.
  expect(await java.setSource(row, 'zulu')).toBe(true);
  await java.switchSource(row, 'auto');
  // The switch was refused, so the row still shows the runtime that is really there, from
  // 'mojang'. The preference is kept apart from it and has become 'auto'.
  expect(row).toMatchObject({ isInstalled: true, provider: 'mojang' });
  expect(row.refusal).toContain('Close the game');
  expect(java.sourceOf(row)).toBe('auto');
  close();
});

test('a Mac’s runtimes for Intel have rows of their own, and can be had again', async () => {
  const all = ['jre-legacy', 'java-runtime-gamma'];
  fakeApi.answer({
    java: {
      getInstalled: () => ['jre-legacy', 'jre-legacy@intel'],
      getAvailable: () => all,
      getAllComponents: () => all,
      getInstalledVersion: () => '8.0.392+8',
      getInfo: () => ({
        manifest: { sha1: '', size: 1, url: '' },
        version: { name: '17.0.8', released: '' },
      }),
      delete: () => ({ success: true }),
    },
  });
  const java = new JavaManager();
  const close = java.open();
  await fakeApi.settled();
  // Higher versions come first. The first row isn't installed and gets its 17 from `getInfo`,
  // while the other two get their 8 from the installed '8.0.392+8'.
  expect(java.rows.map(({ name }) => name)).toEqual(['Java 17', 'Java 8', 'Java 8 for Intel']);
  const [, own, forIntel] = java.rows;
  await forIntel!.remove();
  expect(own).toMatchObject({ installed: ['jre-legacy'] });
  // The row outlives its runtime. `isAvailable` stays true although 'jre-legacy@intel' itself
  // isn't in the list of available runtimes.
  expect(forIntel).toMatchObject({ isInstalled: false, isAvailable: true });
  close();
});

test('stored items are removed together, linked ones at a second try, with one alert for all failures', async () => {
  const summaryOf = (...ids: string[]): StorageSummary => ({
    basePath: '/data',
    totalBytes: 100,
    freeBytes: 50,
    instances: ids.map((id) => ({ id, name: `World ${id}`, directory: `/data/${id}` })),
    sharedFolders: [],
  });
  // The first summary answers the load in `open`, the second the load after the removal. Any
  // further load gets the same as the second.
  const answers = [summaryOf('a', 'b', 'linked-from-b'), summaryOf('a')];
  const removed: string[] = [];
  const asked: string[] = [];
  fakeApi.answer({
    storage: { getSummary: () => answers.shift() ?? summaryOf('a'), computeSizes: () => {} },
    instances: {
      delete(id) {
        // `asked` notes each attempt and `removed` only those that succeeded, which shows who was
        // tried twice.
        asked.push(id);
        if (id === 'a') return { success: false, code: 'GAME_RUNNING', error: 'runs' };
        // Refused as long as 'b' exists, so this one can't succeed if it is tried before 'b'.
        if (id === 'linked-from-b' && !removed.includes('b')) {
          return { success: false, code: 'FILES_LINKED', error: 'linked', linkedFrom: 'World b' };
        }
        removed.push(id);
        return { success: true };
      },
    },
  });
  const storage = new StorageOverview();
  const close = storage.open();
  await fakeApi.settled();
  const listed = storage.items;
  fakeApi.fire('storage:item-size', { kind: 'instance', id: 'a', sizeBytes: 20 });
  fakeApi.fire('storage:item-size', { kind: 'instance', id: 'b', sizeBytes: 30 });
  // With hundreds of instances, sorting the list for each size would freeze the window.
  expect(storage.items).toBe(listed);
  // The sizes are held back for half a second, so the new list has to be waited for.
  await until(() => expect(storage.items).not.toBe(listed));
  // Largest first: 30, then 20, then the one whose size hasn't arrived.
  expect(storage.items.map(({ id }) => id)).toEqual(['b', 'a', 'linked-from-b']);
  for (const item of storage.items) storage.toggle(item);
  // 30 + 20 for 'b' and 'a'. The third has no known size and adds nothing.
  expect(storage.selectedBytes).toBe(50);

  // The reversed order is 'linked-from-b', 'a', 'b', so the linked instance is tried before the
  // one it depends on. The first round removes only 'b', and the second asks again for
  // 'linked-from-b' but not for 'a'.
  await storage.uninstall(storage.selected.toReversed());
  expect(removed).toEqual(['b', 'linked-from-b']);
  expect(asked.toSorted()).toEqual(['a', 'b', 'linked-from-b', 'linked-from-b']);
  expect(alertDialogStore.message).toBe('World a: runs');
  expect(storage.items.map(({ name }) => name)).toEqual(['World a']);
  expect(storage.selected).toEqual([]);
  close();
});

test('only the chosen instances are deleted, and only once the player has confirmed it', async () => {
  show(StorageSettings, {});
  await settled();
  document.querySelector<HTMLElement>('[title="Redstone lab"]')!.click();
  flushSync();
  press('Uninstall');
  await settled();
  // The press on "Uninstall" has only opened the question so far.
  expect(fakeApi.calls('instances.delete')).toEqual([]);
  document.querySelector<HTMLElement>('[role=dialog] button:last-child')!.click();
  await settled();
  // The instance that was clicked is the only one deleted. `true` is the second argument that
  // `removeInstance` passes.
  expect(fakeApi.calls('instances.delete')).toEqual([['redstone', true]]);
});

// The third case sets the precedence: files were removed and the scan was incomplete, and
// 'removed' wins over 'incomplete'.
test.each([
  [{ threats: [], removed: [], incomplete: false }, 'clean'],
  [{ threats: [], removed: [], incomplete: true }, 'incomplete'],
  [
    {
      threats: [],
      removed: [{ instanceId: 'a', filename: 'a.jar', reason: 'malicious-hash' as const }],
      incomplete: true,
    },
    'removed',
  ],
  [
    {
      threats: [{ id: 'weedhack' as const, foundPaths: ['/a'], infoUrl: '' }],
      removed: [],
      incomplete: false,
    },
    'threats',
  ],
])('a scan that found %j is called %s', async (result, status) => {
  fakeApi.answer({ security: { runManualScan: () => result } });
  const scan = new MalwareScan();
  await scan.run();
  expect(scan.outcome?.status).toBe(status);
});

test.each([
  [0, ''],
  [0.5, 'Just now'],
  [5, '5 minutes ago'],
  [60 * 5, '5 hours ago'],
  [60 * 24 * 3, '3 days ago'],
])('the last check %d minutes ago reads "%s"', (minutes, text) => {
  const now = 1_000_000_000_000;
  // 0 minutes is passed on as the time 0, which reads as an empty text. Other times lie one second
  // further back than the number says, so 5 minutes are 301 seconds and still read as 5 when
  // rounded down.
  expect(formatLastChecked(minutes && now - minutes * 60_000 - 1000, now)).toBe(text);
});

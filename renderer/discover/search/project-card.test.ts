/*
 * Mounts a project card against a fake API, presses its Install button and follows the
 * installation: the version lookup, the questions about instance and dependencies, the start
 * request, the downloads row and the page shown at the end. Questions are answered through their
 * stores, mostly without mounting the dialogs. Those stores are shared by all tests and the setup
 * doesn't empty them, so a test that opens a question also has to answer or cancel it. Assertions
 * about the outcome come after `settle`, or after `vi.waitFor` while a start request is held open.
 */
import { flushSync, mount, tick, unmount } from 'svelte';
import { beforeEach, expect, test, vi } from 'vitest';
import type { Project, ProjectVersion } from '../../../bridge/records/content.ts';
import type { InstallResult } from '../../../bridge/records/installation.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { alertDialogStore } from '../../base/alerts/alert-dialog-store.svelte.ts';
import { navigationStore } from '../../base/routing/navigation-store.svelte.ts';
import { fakeApi } from '../../base/testing/fake-api.ts';
import {
  sampleInstance,
  sampleProject,
  sampleProjectVersion,
} from '../../base/testing/sample-records.ts';
import { findButton, press, pressAgain, show } from '../../base/testing/shown-components.ts';
import { downloadsStore } from '../../library/downloads/downloads-store.svelte.ts';
import { instancesStore } from '../../library/instances/instances-store.svelte.ts';
import { dependencyProposalStore } from '../install/dependency-proposal-store.svelte.ts';
import DependencyProposalDialog from '../install/DependencyProposalDialog.svelte';
import { installTargetStore } from '../install/install-target-store.svelte.ts';
import InstallTargetPicker from '../install/InstallTargetPicker.svelte';
import ProjectCard from './ProjectCard.svelte';

/**
 * Quilt matters here: the version lookups below expect an instance with this loader to accept
 * Fabric builds too.
 */
const meadow = sampleInstance({ gameType: 'quilt', minecraftVersion: '1.20.1' });

// The stores outlive a single test, so rows, alert and page are put back first. The instances must
// be answered before `initialize` asks for them.
beforeEach(async () => {
  downloadsStore.instanceDownloads.clear();
  alertDialogStore.close();
  navigationStore.navigateTo('discoverContent');
  vi.spyOn(console, 'error').mockImplementation(() => {});
  fakeApi.answer({ instances: { initialize: () => [meadow] } });
  await instancesStore.initialize();
  answerStart({ success: true, instanceDir: '/meadow' });
  answerVersion();
});

/**
 * Offers a single version whatever the query asks for. It fits the instance unless `fields` says
 * otherwise, and a later call in a test replaces the answer given during setup.
 */
function answerVersion(fields: Partial<ProjectVersion> = {}): void {
  const version = sampleProjectVersion({ gameVersions: ['1.20.1'], ...fields });
  fakeApi.answer({ content: { modrinth: { getVersions: () => [version] } } });
}

function answerStart(result: Partial<InstallResult>): void {
  fakeApi.answer({
    installation: {
      // Echoes the requested instance, so that one answer serves both existing instances and newly
      // made ones. The cast is needed because `result` is only partial.
      start: ({ instanceId }) => ({ instanceId, ...result }) as InstallResult,
    },
  });
}

/**
 * Returns when the API is idle, which doesn't mean that the installation is over: it may be
 * waiting for an answer to a question.
 */
async function install(fields: Partial<Project> = {}, props = {}): Promise<void> {
  show(ProjectCard, { project: sampleProject(fields), ...props });
  press('Install');
  await settle();
}

async function settle(): Promise<void> {
  await fakeApi.settled();
  flushSync();
}

const started = () => fakeApi.calls('installation.start').map(([request]) => request);

/**
 * With this prop the card installs into the instance directly and the picker's question is
 * skipped, provided that the instance can take the project.
 */
const target = { targetInstanceId: meadow.id };

test('a mod for an instance comes in the version that fits best', async () => {
  const version = (id: string, gameVersions: string[], loaders: string[]) =>
    sampleProjectVersion({ id, gameVersions, loaders });
  fakeApi.answer({
    content: {
      modrinth: {
        // The query for 1.20.1 finds nothing, which forces a second one without a game version. Of
        // its two results the first is newer but made for 1.21.4, so taking simply the first would
        // fail the test.
        getVersions: (_id, query) =>
          query?.gameVersions
            ? []
            : [
                version('newest', ['1.21.4'], ['fabric']),
                version('fitting', ['1.20.1'], ['fabric']),
              ],
      },
    },
  });
  await install({}, target);
  expect(fakeApi.calls('content.modrinth.getVersions')).toEqual([
    ['lanterns', { gameVersions: ['1.20.1'], loaders: ['quilt', 'fabric'] }],
    ['lanterns', { loaders: ['quilt', 'fabric'] }],
  ]);
  expect(started()).toMatchObject([
    { instanceId: 'meadow', versionId: 'fitting', contentType: 'mod', dependencies: [] },
  ]);
  expect(downloadsStore.getInstanceDownload('meadow')).toMatchObject({
    instanceName: 'Lanterns Everywhere',
    kind: 'content',
    status: 'completed',
  });
  // Content for an existing instance leaves the user on the page, whereas a modpack leads to the
  // library.
  expect(navigationStore.page).toBe('discoverContent');
});

test('a double click on "Install", which gets narrower, doesn’t open the project below', () => {
  const onViewDetails = vi.fn();
  show(ProjectCard, { project: sampleProject(), ...target, onViewDetails });
  const card = findButton('Lanterns Everywhere')!;
  // `detail` is the click count, so 2 marks the second click of a double click. It lands on the
  // card when the button has shrunk away from under the pointer.
  card.dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 2 }));
  expect(onViewDetails).not.toHaveBeenCalled();
  card.click();
  expect(onViewDetails).toHaveBeenCalledOnce();
});

// The instance's own loaders, Quilt and Fabric, must not appear in the query, or versions for mods
// would be offered as well.
test('for a mod that is shown as a data pack, only its data pack versions are asked for', async () => {
  await install({ type: 'datapack' }, target);
  expect(fakeApi.calls('content.modrinth.getVersions')).toEqual([
    ['lanterns', { gameVersions: ['1.20.1'], loaders: ['datapack'] }],
  ]);
});

test('without an instance the user picks one, and can cancel the installation in both dialogs', async () => {
  await install();
  expect(installTargetStore.payload?.project.name).toBe('Lanterns Everywhere');
  installTargetStore.cancel();
  await settle();
  // Cancelling has to release the button, otherwise the second attempt below couldn't be made.
  expect(findButton('Install')?.disabled).toBe(false);

  const dependency = {
    dep: { type: 'required' as const },
    project: sampleProject({ id: 'chains' }),
    version: sampleProjectVersion(),
  };
  fakeApi.answer({
    content: {
      mods: {
        // The same dependency is reported twice on purpose: the dialog's payload must contain it
        // once.
        resolveDependencies: () => ({
          missingRequired: [dependency, dependency],
          alreadyInstalledRequired: [],
          incompatibleInstalled: [],
          unresolvable: [],
        }),
      },
    },
  });
  press('Install');
  await settle();
  installTargetStore.answer('meadow');
  await settle();
  expect(dependencyProposalStore.payload?.missingRequired).toEqual([dependency]);
  dependencyProposalStore.cancel();
  await settle();
  expect(started()).toEqual([]);
  expect(downloadsStore.instanceDownloads.size).toBe(0);
});

test('a mod that was made for something else asks first, and says why', async () => {
  answerVersion({ gameVersions: ['1.21.4'] });
  await install({}, target);
  expect(dependencyProposalStore.payload?.mismatch).toBe('No release for Minecraft 1.20.1');
  // An empty list is a decision to go on without further dependencies. It differs from `cancel`,
  // after which nothing is started.
  dependencyProposalStore.answer([]);
  await settle();
  expect(started()).toMatchObject([{ instanceId: 'meadow', versionId: 'lanterns-2.1' }]);
});

// The instance runs 1.20.1. A map that lists this version passes, and so does one for 1.12.2,
// since the game is newer than the map. One for 1.21.4 needs a newer game and raises the question.
test.each([
  [['1.20.1', '1.21.4'], undefined],
  [['1.12.2'], undefined],
  [['1.21.4'], 'No release for Minecraft 1.20.1'],
])(
  'a map for %j is installed in 1.20.1, after a question if it needs a newer game',
  async (gameVersions, mismatch) => {
    answerVersion({ gameVersions, loaders: [] });
    await install({ type: 'world' }, target);
    expect(dependencyProposalStore.payload?.mismatch).toBe(mismatch);
    dependencyProposalStore.cancel();
    await settle();
    // One start despite the `cancel` above proves that no question was holding the installation
    // back; cancelling an open one leaves zero.
    expect(started()).toHaveLength(mismatch ? 0 : 1);
  },
);

test.each([
  ['beside an instance that takes it', [meadow], false],
  ['without other instances, the player is told to create one and come back', [], true],
])('the plain game can not be picked for a mod: %s', async (_, others, isToldToComeBack) => {
  const plain = sampleInstance({ id: 'plain', name: 'Plain', minecraftVersion: '1.21.4' });
  fakeApi.answer({ instances: { initialize: () => [plain, ...others] } });
  await instancesStore.initialize();
  show(InstallTargetPicker, {});
  // The instance is given as the target, yet the picker must open, because the plain game can't
  // load a mod.
  await install({}, { targetInstanceId: 'plain' });
  const row = [...document.querySelectorAll('button')].find(({ textContent }) =>
    textContent.includes('Plain'),
  );
  // The row stays visible but disabled and carries the reason, so the user learns why it can't be
  // chosen.
  expect(row?.disabled).toBe(true);
  expect(row?.textContent).toContain('mods require a loader');
  expect(document.body.textContent.includes('then come back')).toBe(isToldToComeBack);
  installTargetStore.cancel();
  await settle();
});

test('two projects that are installed at once ask for their instances one after the other', async () => {
  show(ProjectCard, { project: sampleProject({ id: 'other', name: 'Other' }) });
  press('Install');
  await install();
  expect(installTargetStore.payload?.project.name).toBe('Other');
  installTargetStore.cancel();
  // Cancelling the first question brings up the second at once, without waiting for the first
  // installation to finish.
  expect(installTargetStore.payload?.project.name).toBe('Lanterns Everywhere');
  installTargetStore.cancel();
  await settle();
});

test('a double click answers one question about an installation, not also the next', () => {
  show(InstallTargetPicker, {});
  show(DependencyProposalDialog, {});
  for (const id of ['first', 'second']) {
    const project = sampleProject({ id });
    const version = sampleProjectVersion({ id, gameVersions: ['1.20.1'], loaders: ['quilt'] });
    // The promises aren't awaited because they stay pending until the questions are answered
    // further down. Each store gets two questions, so that a stray second click would have one to
    // hit.
    void installTargetStore.pickInstance(project, [version]);
    void dependencyProposalStore.open({
      targetProject: project,
      targetVersion: version,
      missingRequired: [],
      incompatibleInstalled: [],
      unresolvable: [],
    });
  }
  flushSync();
  for (const button of ['Meadow 1.20.1 • Quilt', 'Install']) {
    press(button);
    pressAgain(button);
  }
  // Two clicks used up one question in each store, so the second is still open.
  expect(installTargetStore.payload?.project.id).toBe('second');
  expect(dependencyProposalStore.payload?.targetVersion.id).toBe('second');
  installTargetStore.cancel();
  dependencyProposalStore.cancel();
});

test('the dependencies of a mod are looked up only once the installation before it has ended', async () => {
  // Keeps the first installation running until the test resolves it by hand.
  const ended = Promise.withResolvers<InstallResult>();
  fakeApi.answer({ installation: { start: () => ended.promise } });
  show(ProjectCard, { project: sampleProject({ id: 'other', name: 'Other' }), ...target });
  press('Install');
  await vi.waitFor(() => expect(started()).toHaveLength(1));
  show(ProjectCard, { project: sampleProject(), ...target });
  press('Install');
  // Looking up versions isn't held back: the second mod has already made its request while the
  // first is still being installed.
  await vi.waitFor(() => expect(fakeApi.calls('content.modrinth.getVersions')).toHaveLength(2));
  // Lets a turn of the event loop pass, so that a dependency lookup made too early would be
  // counted. The one that is expected belongs to the first mod.
  await new Promise((resolve) => setTimeout(resolve));
  expect(fakeApi.calls('content.mods.resolveDependencies')).toHaveLength(1);
  ended.resolve({ success: true, instanceId: 'meadow', instanceDir: '' });
  await settle();
  expect(started()).toHaveLength(2);
});

test('every card of a modpack shows that it is being installed', async () => {
  const ended = Promise.withResolvers<InstallResult>();
  fakeApi.answer({ installation: { start: () => ended.promise } });
  const project = sampleProject({ id: 'road', type: 'modpack' });
  // Mounted by hand, because the test itself has to remove this card while its installation is
  // running.
  const left = mount(ProjectCard, { target: document.body, props: { project } });
  flushSync();
  press('Install');
  await tick();
  await unmount(left);
  show(ProjectCard, { project });
  // The new card never had its button pressed, so the running state must be kept outside the
  // component, by project.
  expect(findButton('Install')).toBeUndefined();
  await vi.waitFor(() => expect(fakeApi.calls('installation.start')).toHaveLength(1));
  ended.resolve({ success: true, instanceId: 'road', instanceDir: '' });
  await settle();
  expect(findButton('Install')).toBeDefined();
  // The page stays as it is, unlike in the next test, where the card that began the installation
  // is still mounted.
  expect(navigationStore.page).toBe('discoverContent');
});

test('a modpack makes its own instance and shows the library', async () => {
  await install({ type: 'modpack', name: 'Lantern Road' });
  // The new instance's id is the pack's name in lower case with the space kept: "Lantern Road"
  // becomes "lantern road".
  expect(started()).toMatchObject([{ instanceId: 'lantern road', contentType: 'modpack' }]);
  expect(navigationStore.page).toBe('library');
});

/**
 * Matches the project and version that the card installs by default, so an instance with this
 * record counts as an earlier attempt at the same pack.
 */
const pack = { projectId: 'lanterns', versionId: 'lanterns-2.1', source: 'modrinth' } as const;

// Only an unfinished, never played instance of the same version is continued. Each other row
// changes one of these conditions and must lead to a new instance.
test.each<[string, Partial<InstanceRecord>, goesOn: boolean]>([
  ['went wrong', {}, true],
  ['went wrong for another version', { modpackInfo: { ...pack, versionId: '1.0' } }, false],
  ['was done', { installComplete: true }, false],
  ['was played before', { lastPlayed: '2026-03-02T12:00:00.000Z' }, false],
  ['is an import', { unfinishedImport: 'modrinth' }, false],
])('a modpack whose installation %s', async (_, fields, goesOn) => {
  const { createdAt } = meadow;
  // `lastPlayed` equal to `createdAt` stands for never played. The row's `fields` come last so
  // that they can override the defaults.
  const failed = { installComplete: false, modpackInfo: pack, lastPlayed: createdAt, ...fields };
  fakeApi.answer({ instances: { initialize: () => [{ ...meadow, ...failed }] } });
  await instancesStore.initialize();
  await install({ type: 'modpack', name: 'Lantern Road' });
  const again = { instanceId: 'meadow', mode: 'update', force: true };
  expect(started()).toMatchObject([goesOn ? again : { instanceId: 'lantern road' }]);
});

function withholdFiles(): void {
  // Only the URL is taken away; the rest of the sample file stays, so the version is found but
  // can't be downloaded.
  answerVersion({ files: [{ ...sampleProjectVersion().files[0]!, url: null }] });
}

test('a modpack that must be downloaded by hand says so', async () => {
  withholdFiles();
  await install({ type: 'modpack', name: 'Lantern Road' });
  expect(alertDialogStore.message).toContain('Add them manually from CurseForge: Lantern Road');
  expect(started()).toEqual([]);
});

// Unlike a modpack without a URL, a mod still reaches the start request, and the refusal comes
// from its answer.
test('a refused installation is told once, and leaves no row in the downloads', async () => {
  withholdFiles();
  answerStart({ success: false, error: 'Download URL not available' });
  await install({}, target);
  expect(alertDialogStore.message).toBe('Lanterns Everywhere: Download URL not available');
  expect(downloadsStore.instanceDownloads.size).toBe(0);

  alertDialogStore.close();
  // `surfaced` means that the user has already been told, so a second alert would repeat the
  // message.
  answerStart({ success: false, error: 'told by an event', surfaced: true });
  press('Install');
  await settle();
  expect(alertDialogStore.isOpen).toBe(false);
});

test('a refused installation doesn’t remove the downloads row of other work in the instance', async () => {
  // This row exists before the installation and belongs to other work, so cleaning up after the
  // refusal must leave it alone.
  downloadsStore.setInstanceDownloadName('meadow', 'Meadow');
  answerStart({ success: false, error: 'busy' });
  await install({}, target);
  expect(downloadsStore.getInstanceDownload('meadow')?.instanceName).toBe('Meadow');
});

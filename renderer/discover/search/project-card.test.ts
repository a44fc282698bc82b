import { flushSync } from 'svelte';
import { beforeEach, expect, test, vi } from 'vitest';
import type { Project } from '../../../bridge/records/content.ts';
import type { InstallResult } from '../../../bridge/records/installation.ts';
import { alertDialogStore } from '../../base/alerts/alert-dialog-store.svelte.ts';
import { navigationStore } from '../../base/routing/navigation-store.svelte.ts';
import { fakeApi } from '../../base/testing/fake-api.ts';
import {
  sampleInstance,
  sampleProject,
  sampleProjectVersion,
} from '../../base/testing/sample-records.ts';
import { findButton, press, show } from '../../base/testing/shown-components.ts';
import { downloadsStore } from '../../library/downloads/downloads-store.svelte.ts';
import { instancesStore } from '../../library/instances/instances-store.svelte.ts';
import { dependencyProposalStore } from '../install/dependency-proposal-store.svelte.ts';
import { installTargetStore } from '../install/install-target-store.svelte.ts';
import ProjectCard from './ProjectCard.svelte';

const meadow = sampleInstance({ gameType: 'quilt', minecraftVersion: '1.20.1' });

beforeEach(async () => {
  downloadsStore.instanceDownloads.clear();
  alertDialogStore.close();
  navigationStore.navigateTo('discoverContent');
  vi.spyOn(console, 'error').mockImplementation(() => {});
  fakeApi.answer({ instances: { initialize: () => [meadow] } });
  await instancesStore.initialize();
  answerStart({ success: true, instanceDir: '/meadow' });
});

function answerStart(result: Partial<InstallResult>): void {
  fakeApi.answer({
    installation: {
      start: ({ instanceId }) => ({ instanceId, ...result }) as InstallResult,
    },
  });
}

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

const target = {
  targetInstanceId: meadow.id,
  instanceGameVersion: '1.20.1',
  instanceLoaders: ['quilt', 'fabric'],
};

test('a mod for an instance comes in the version that fits best', async () => {
  const version = (id: string, gameVersions: string[], loaders: string[]) =>
    sampleProjectVersion({ id, gameVersions, loaders });
  fakeApi.answer({
    content: {
      modrinth: {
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
  expect(navigationStore.page).toBe('discoverContent');
});

test('without an instance the user picks one, and may think better of it', async () => {
  await install();
  expect(installTargetStore.payload?.project.name).toBe('Lanterns Everywhere');
  installTargetStore.cancel();
  await settle();
  expect(findButton('Install')?.disabled).toBe(false);

  const dependency = {
    dep: { type: 'required' as const },
    project: sampleProject({ id: 'chains' }),
    version: sampleProjectVersion(),
  };
  fakeApi.answer({
    content: {
      mods: {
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

test('a modpack makes its own instance and shows the library', async () => {
  await install({ type: 'modpack', name: 'Lantern Road' });
  expect(started()).toMatchObject([{ instanceId: 'lantern road', contentType: 'modpack' }]);
  expect(navigationStore.page).toBe('library');
});

function withholdFiles(): void {
  const withheld = { ...sampleProjectVersion().files[0]!, url: null };
  fakeApi.answer({
    content: { modrinth: { getVersions: () => [sampleProjectVersion({ files: [withheld] })] } },
  });
}

test('a modpack that only its platform hands out says so', async () => {
  withholdFiles();
  await install({ type: 'modpack', name: 'Lantern Road' });
  expect(alertDialogStore.message).toContain('Add them manually from CurseForge: Lantern Road');
  expect(started()).toEqual([]);
});

test('a refusal is told once, and leaves no row', async () => {
  withholdFiles();
  answerStart({ success: false, error: 'Download URL not available' });
  await install({}, target);
  expect(alertDialogStore.message).toBe('Lanterns Everywhere: Download URL not available');
  expect(downloadsStore.instanceDownloads.size).toBe(0);

  alertDialogStore.close();
  answerStart({ success: false, error: 'told by an event', surfaced: true });
  press('Install');
  await settle();
  expect(alertDialogStore.isOpen).toBe(false);
});

test('what is under way in the instance keeps its row', async () => {
  downloadsStore.setInstanceDownloadName('meadow', 'Meadow');
  answerStart({ success: false, error: 'busy' });
  await install({}, target);
  expect(downloadsStore.getInstanceDownload('meadow')?.instanceName).toBe('Meadow');
});

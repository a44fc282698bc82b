/*
 * Tests the changelog store against a fake API, for late answers, closing, errors and blank text.
 * The tests share one store object, so it is closed after each of them.
 */
import { afterEach, expect, test } from 'vitest';
import { fakeApi } from '../../base/testing/fake-api.ts';
import { changelogStore } from './changelog-store.svelte.ts';

const version = (versionId: string) => ({
  source: 'modrinth' as const,
  projectId: 'lanterns',
  versionId,
  versionName: versionId,
});

afterEach(() => changelogStore.close());

test('only the version that was opened last is shown', async () => {
  // Keeps the resolver of each pending request by version id, so that the newer request can be
  // answered first.
  const answers = new Map<string, (text: string) => void>();
  const getChangelog = (id: string) =>
    new Promise<string>((resolve) => void answers.set(id, resolve));
  fakeApi.answer({ content: { modrinth: { getChangelog } } });
  changelogStore.open(version('old'));
  changelogStore.open(version('new'));
  answers.get('new')!('Copper lanterns');
  answers.get('old')!('Lanterns');
  await fakeApi.settled();
  expect(changelogStore.state).toEqual({ kind: 'ready', text: 'Copper lanterns' });

  changelogStore.open(version('closed'));
  changelogStore.close();
  answers.get('closed')!('Lanterns');
  await fakeApi.settled();
  // Closing doesn't reset the state, and the late answer is dropped, so it stays at loading.
  expect(changelogStore.state).toEqual({ kind: 'loading' });
});

test('a changelog that failed can be loaded again, and a blank one counts as empty', async () => {
  const getChangelog = () => {
    throw new Error('timeout: Modrinth API error');
  };
  fakeApi.answer({ content: { modrinth: { getChangelog } } });
  changelogStore.open(version('a'));
  await fakeApi.settled();
  expect(changelogStore.state).toEqual({ kind: 'error', message: 'timeout: Modrinth API error' });

  fakeApi.answer({ content: { modrinth: { getChangelog: () => ' \n' } } });
  changelogStore.retry();
  // The load sets this before its first await, so the old error is gone as soon as retry returns.
  expect(changelogStore.state).toEqual({ kind: 'loading' });
  await fakeApi.settled();
  expect(changelogStore.state).toEqual({ kind: 'empty' });
});

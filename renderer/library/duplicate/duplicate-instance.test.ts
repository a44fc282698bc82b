/*
 * Checks how a copied instance gets its name and how the duplicate dialog recovers from a failure.
 * The dialog test runs the real component against a fake back end: the shared store opens it, the
 * first answer fails and the second succeeds, and the recorded calls show what was asked.
 */
import { flushSync } from 'svelte';
import { afterEach, expect, test, vi } from 'vitest';
import { BackEndError } from '../../../bridge/client.ts';
import { uniqueInstanceName } from '../../../bridge/unique-instance-name.ts';
import { alertDialogStore } from '../../base/alerts/alert-dialog-store.svelte.ts';
import { fakeApi } from '../../base/testing/fake-api.ts';
import { sampleInstance } from '../../base/testing/sample-records.ts';
import { press, show } from '../../base/testing/shown-components.ts';
import { duplicateDialogStore } from './duplicate-dialog-store.svelte.ts';
import DuplicateInstanceDialog from './DuplicateInstanceDialog.svelte';

afterEach(() => duplicateDialogStore.close());

// Case is ignored when names are compared, and the first free number is taken: beside MEADOW and
// meadow (2), Meadow becomes Meadow (3). A number already in the name is kept as part of it.
test.each([
  ['Meadow', [], 'Meadow'],
  ['Meadow', ['MEADOW', 'meadow (2)'], 'Meadow (3)'],
  ['Meadow (2)', ['Meadow (2)'], 'Meadow (2) (2)'],
])('the name %s beside %j becomes %s', (name, taken, expected) => {
  const instances = taken.map((taken) => sampleInstance({ name: taken }));
  expect(uniqueInstanceName(name, instances)).toBe(expected);
});

test('a copy that fails can be tried again with other choices', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  show(DuplicateInstanceDialog, {});
  duplicateDialogStore.open(sampleInstance({ gameType: 'fabric' }));
  flushSync();

  fakeApi.answer({
    instances: {
      duplicate: () => {
        throw new BackEndError('The folder is gone', 'INSTANCE_FOLDER_MISSING');
      },
    },
  });
  press('Duplicate');
  await fakeApi.settled();
  flushSync();
  expect(document.querySelector('[role=alert]')?.textContent).toContain('your worlds are in it');

  fakeApi.answer({
    instances: { duplicate: (_id, { name }) => sampleInstance({ id: 'copy', name }) },
  });
  // The click switches on the worlds, which shows in the second call as `worlds: true`: the dialog
  // stayed open after the failure and still takes other choices.
  [...document.querySelectorAll('label')]
    .find((row) => row.textContent.includes('Worlds'))!
    .click();
  press('Duplicate');
  await fakeApi.settled();
  const include = { mods: true, resourcepacks: false, worlds: true, screenshots: false };
  expect(fakeApi.calls('instances.duplicate').at(-1)).toMatchObject([
    'meadow',
    { name: 'Meadow', include },
  ]);
  expect(duplicateDialogStore.isOpen).toBe(false);
  expect(alertDialogStore.message).toBe('Meadow is ready to play.');
});

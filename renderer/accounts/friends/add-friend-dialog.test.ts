/*
 * Drives the add friend dialog with typed text, key and button presses while the test decides when
 * each request is answered. One request is left pending across a cancel and a reopening, to show
 * that its answer leaves the new dialog alone.
 */
import { flushSync } from 'svelte';
import { expect, test } from 'vitest';
import type { FriendsList } from '../../../bridge/records/friends.ts';
import type { ServiceResult } from '../../../bridge/records/service-result.ts';
import { fakeApi } from '../../base/testing/fake-api.ts';
import { findButton, press, show } from '../../base/testing/shown-components.ts';
import { addFriendDialogStore } from './add-friend-dialog-store.svelte.ts';
import AddFriendDialog from './AddFriendDialog.svelte';

const field = () => document.querySelector('input')!;

function type(name: string): void {
  field().value = name;
  // Assigning `value` fires no event, so the component would miss the text without this one.
  field().dispatchEvent(new Event('input', { bubbles: true }));
  flushSync();
}

function open(): void {
  addFriendDialogStore.open();
  flushSync();
}

test('a late answer closes only the dialog that asked', async () => {
  const answers: PromiseWithResolvers<ServiceResult<FriendsList>>[] = [];
  fakeApi.answer({
    friends: {
      mutate: () => {
        answers.push(Promise.withResolvers());
        return answers.at(-1)!.promise;
      },
    },
  });
  const answer = async () => {
    // Answers the oldest pending request first, so Ann's is resolved before Bob's.
    answers.shift()!.resolve({ code: 'SUCCESS' });
    await fakeApi.settled();
    flushSync();
  };
  show(AddFriendDialog, {});
  open();
  type('   ');
  expect(findButton('Add')?.disabled).toBe(true);
  type(' Ann ');
  // The second Enter comes while Ann's request is pending and must not send another.
  for (let presses = 0; presses < 2; presses++) {
    field().dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }));
  }
  flushSync();
  expect(findButton('Add')?.disabled).toBe(true);

  press('Cancel');
  open();
  type('Bob');
  // This is Ann's answer, arriving after her dialog was cancelled.
  await answer();
  expect([addFriendDialogStore.isOpen, field().value]).toEqual([true, 'Bob']);
  press('Add');
  await answer();
  expect(addFriendDialogStore.isOpen).toBe(false);
  expect(fakeApi.calls('friends.mutate')).toEqual([
    [{ name: 'Ann', updateType: 'ADD' }],
    [{ name: 'Bob', updateType: 'ADD' }],
  ]);
});

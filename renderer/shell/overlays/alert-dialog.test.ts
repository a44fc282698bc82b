import { expect, test } from 'vitest';
import { alertDialogStore, showAlert } from '../../base/alerts/alert-dialog-store.svelte.ts';
import { press, show } from '../../base/testing/shown-components.ts';
import AlertDialog from './AlertDialog.svelte';

test('what the button of an alert tells at once takes its place', () => {
  const onClick = () => showAlert({ title: 'Failed', message: 'The game is running' });
  showAlert({ title: 'Failed', message: 'No answer', action: { label: 'Retry', onClick } });
  show(AlertDialog, {});
  press('Retry');
  expect(document.body.textContent).toContain('The game is running');
  press('Close');
  expect(alertDialogStore.isOpen).toBe(false);
});

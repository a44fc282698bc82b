/*
 * Checks, through the mounted dialog, that the action of one alert may call `showAlert` itself:
 * the second alert has to survive the press that ends the first, and Close then leaves the store
 * shut.
 */
import { expect, test } from 'vitest';
import { alertDialogStore, showAlert } from '../../base/alerts/alert-dialog-store.svelte.ts';
import { press, show } from '../../base/testing/shown-components.ts';
import AlertDialog from './AlertDialog.svelte';

test('an alert opened by the button of another one replaces it', () => {
  const onClick = () => showAlert({ title: 'Failed', message: 'The game is running' });
  showAlert({ title: 'Failed', message: 'No answer', action: { label: 'Retry', onClick } });
  show(AlertDialog, {});
  press('Retry');
  expect(document.body.textContent).toContain('The game is running');
  press('Close');
  expect(alertDialogStore.isOpen).toBe(false);
});

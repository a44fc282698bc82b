import { errorMessage } from '../../../bridge/error-message.ts';
import { showAlert } from '../../base/alerts/alert-dialog-store.svelte.ts';
import { requestFailureText } from '../../base/network/failure-text.ts';
import { m } from '../../messages/messages.ts';

/** `name`: of what could not be installed. For failures that no event of the back end tells of. */
export function tellInstallFailure(name: string, error: unknown): void {
  showAlert({
    type: 'error',
    wide: true,
    title: m.installation_failed_title(),
    message: `${name}: ${requestFailureText(errorMessage(error))}`,
  });
}

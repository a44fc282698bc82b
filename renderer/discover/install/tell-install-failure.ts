import { errorMessage } from '../../../bridge/error-message.ts';
import { showAlert } from '../../base/alerts/alert-dialog-store.svelte.ts';
import { requestFailureText } from '../../base/network/failure-text.ts';
import { m } from '../../messages/messages.ts';

/** Shows a failure that the back end sent no event for. `name`: what could not be installed. */
export function tellInstallFailure(name: string, error: unknown): void {
  showAlert({
    type: 'error',
    wide: true,
    title: m.installation_failed_title(),
    message: `${name}: ${requestFailureText(errorMessage(error))}`,
  });
}

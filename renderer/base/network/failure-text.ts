import { m } from '../../messages/messages.ts';

/** The back end begins the text of a network failure with its kind, such as "offline:". */
const ERROR_KIND = /^(offline|timeout|http-5xx|http-4xx|rate-limited|aborted|unknown):\s*/i;

export function isOfflineFailure(text: string): boolean {
  return /^offline:/i.test(text);
}

export function requestFailureText(text: string): string {
  return isOfflineFailure(text) ? m.error_retry_offline_message() : text.replace(ERROR_KIND, '');
}

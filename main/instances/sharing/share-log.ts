import type { LogInsights, ShareLogError, ShareLogResult } from '../../../bridge/records/crash.ts';
import { isSuccess, requestService } from '../../accounts/signin/service-request.ts';
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import { endpointTable } from '../../core/endpoints.ts';
import { accountSnapshots, redactSensitive } from './redaction.ts';

const JSON_ANSWER = { Accept: 'application/json' };

const log = createLogger('Game/Share');

const MAX_BYTES = 10_485_760;
const MAX_LINES = 25_000;
const CUT_MARK = '[tarnwick: log truncated]\n';

const UPLOAD_TIMEOUT_MS = 15_000;
/** What a slow connection sends in a second: longer texts get more time. */
const UPLOAD_BYTES_PER_SECOND = 50_000;
const INSIGHTS_TIMEOUT_MS = 10_000;

/**
 * Puts a text on the public paste service, without what identifies the player. `label` is what the
 * launcher's own log calls the text.
 */
export function shareRedacted(text: string, label: string): Promise<ShareLogResult> {
  const redacted = redactSensitive(text, accountSnapshots());
  return shareLogText(truncateLogForSharing(redacted), label);
}

/** Keeps only the end of a text that is longer than the paste service accepts. */
export function truncateLogForSharing(text: string): string {
  const lines = text.split('\n');
  const isTooLong = lines.length > MAX_LINES;
  if (!isTooLong && Buffer.byteLength(text) <= MAX_BYTES) return text;
  const kept = Buffer.from(isTooLong ? lines.slice(1 - MAX_LINES).join('\n') : text);
  let start = Math.max(0, kept.length - (MAX_BYTES - CUT_MARK.length));
  // Doesn't cut a character in two: all its bytes but the first begin with the bits 10.
  while (start > 0 && (kept[start]! & 0xc0) === 0x80) start++;
  return CUT_MARK + kept.toString('utf8', start);
}

export async function shareLogText(text: string, label: string): Promise<ShareLogResult> {
  const paste = text === '' ? 'unknown' : await upload(text);
  if (typeof paste === 'string') {
    log.warn(`Sharing ${label} failed: ${paste}`);
    return { success: false, error: paste };
  }
  const insights = await fetchInsights(paste.id);
  log.info(`Shared ${label}: ${paste.url}`);
  return { success: true, ...paste, ...(insights && { insights }) };
}

interface Paste {
  id: string;
  url: string;
  raw: string;
}

async function upload(text: string): Promise<Paste | ShareLogError> {
  // Sent as JSON: as a form, a log in other than Latin letters would be up to three times as long.
  const body = JSON.stringify({ content: text });
  let answer;
  try {
    answer = await requestService(
      `${endpointTable.LOG_PASTE_BASE}/1/log`,
      {
        method: 'POST',
        headers: {
          ...JSON_ANSWER,
          'Content-Type': 'application/json',
        },
        body,
      },
      UPLOAD_TIMEOUT_MS + Math.ceil(Buffer.byteLength(body) / UPLOAD_BYTES_PER_SECOND) * 1000,
    );
  } catch (error) {
    log.debug('The paste service did not answer:', errorMessage(error));
    return 'offline';
  }
  if (answer.status === 429) return 'rate_limited';
  if (answer.status === 413) return 'too_large';
  if (!isSuccess(answer)) return 'unknown';
  try {
    return readPaste(JSON.parse(answer.body));
  } catch (error) {
    // A network that asks for a sign-in, as in a hotel, answers with its own page.
    log.warn('Failed to parse share response JSON:', errorMessage(error));
    return 'offline';
  }
}

function readPaste(answer: unknown): Paste | ShareLogError {
  const { success, id, url, raw, error } = (answer ?? {}) as Record<string, unknown>;
  const isPaste =
    success === true && [id, url, raw].every((value) => typeof value === 'string' && value !== '');
  if (isPaste) return { id, url, raw } as Paste;
  return error === 'too_large' || error === 'rate_limited' ? error : 'unknown';
}

/** Returns what the service has found in the log. Undefined if that fails: it is only an extra. */
async function fetchInsights(id: string): Promise<LogInsights | undefined> {
  try {
    const answer = await requestService(
      `${endpointTable.LOG_PASTE_BASE}/1/insights/${encodeURIComponent(id)}`,
      { headers: JSON_ANSWER },
      INSIGHTS_TIMEOUT_MS,
    );
    if (!isSuccess(answer)) throw new Error(`HTTP ${answer.status}`);
    return JSON.parse(answer.body) as LogInsights;
  } catch (error) {
    log.debug(`No insights for ${id}:`, errorMessage(error));
    return undefined;
  }
}

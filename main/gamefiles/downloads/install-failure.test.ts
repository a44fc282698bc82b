/*
 * Checks how classifyInstallError turns errors into a reason, a retry hint and a text, and how
 * groupFailureReasons counts them. The rows mix the program's own errors, system errors, plain
 * texts and wrapped causes, because the classifier tries these in a fixed order and an early match
 * hides later ones.
 */
import { constants } from 'node:os';
import { expect, test } from 'vitest';
import { FetchError, MismatchError } from '../../base/network/fetch-error.ts';
import { VersionManagerError } from '../version-manager-error.ts';
import { groupFailureReasons } from './failures.ts';
import {
  classifyInstallError,
  DuplicateContentSourceError,
  ManualDownloadRequiredError,
} from './install-failure.ts';

const unavailable = new FetchError('http-5xx', 'HTTP 503', { status: 503 });
const gone = new FetchError('http-4xx', 'HTTP 404', { status: 404 });
/**
 * Imitates a system error of Node, which is recognised by its code and not by its message.
 */
const system = (code: string) => Object.assign(new Error('disk'), { code });
/**
 * The status is left out unless given, as only some HTTP results carry one.
 */
const failure = (reason: string, retryable: boolean, detail: string, status?: number) => ({
  reason,
  retryable,
  detail,
  ...(status && { status }),
});

// In the "Around" rows the cause supplies the reason and the wrapper the text: a wrapped 503 gives
// "http" with status 503, but the detail stays "Around". EACCES with the syscall "connect" must
// count as offline, not as a disk error. The row with a bare error number passes only if errorCode
// turns it into EDQUOT, since the classifier compares names.
test.each([
  [new ManualDownloadRequiredError(['A', 'B']), failure('manual_download', false, 'A, B')],
  [
    new DuplicateContentSourceError(),
    failure('duplicate_source', false, 'This content is already installed from another source'),
  ],
  [new Error('Installation cancelled'), failure('cancelled', false, 'Installation cancelled')],
  [unavailable, failure('http', true, 'HTTP 503 (HTTP 503)', 503)],
  [new FetchError('offline', 'no way'), failure('offline', true, 'no way')],
  [
    new VersionManagerError('VERSION_JSON_FETCH_FAILED', 'No version', gone),
    failure('http', false, 'No version: HTTP 404', 404),
  ],
  [new VersionManagerError('IO_ERROR', 'Stuck'), failure('io', false, 'Stuck')],
  [new VersionManagerError('FORGE_INSTALLER_FAILED', 'Odd'), failure('unknown', true, 'Odd')],
  [new Error('Around', { cause: unavailable }), failure('http', true, 'Around', 503)],
  [system('ENOSPC'), failure('io', false, 'disk')],
  [system(`Unknown system error -${constants.errno.EDQUOT}`), failure('io', false, 'disk')],
  [new Error('Around', { cause: system('EBUSY') }), failure('io', true, 'Around')],
  [new Error('ENOSPC: no space left'), failure('io', false, 'ENOSPC: no space left')],
  [
    new MismatchError('Hash', 'a', 'b'),
    failure('hash_mismatch', true, 'Hash mismatch: expected a, got b'),
  ],
  [
    new Error('Around', { cause: new MismatchError('Hash', 'a', 'b') }),
    failure('hash_mismatch', true, 'Around'),
  ],
  [
    new Error('Nothing in /Network timeouts'),
    failure('unknown', true, 'Nothing in /Network timeouts'),
  ],
  [
    new Error('Around', { cause: Object.assign(system('EACCES'), { syscall: 'connect' }) }),
    failure('offline', true, 'Around'),
  ],
  [new Error('connect ECONNREFUSED'), failure('offline', true, 'connect ECONNREFUSED')],
  ['strange', failure('unknown', true, 'strange')],
])('%s is classified as %j', (error, expected) => {
  // toEqual ignores undefined properties, so the manual download row passes although its result
  // has a "pages" key without a value.
  expect(classifyInstallError(error)).toEqual(expected);
});

test('failures of one kind are counted together, the most frequent first', () => {
  const files = [404, 503, 503].map((status) => ({
    path: '',
    raw: '',
    reason: 'http' as const,
    status,
  }));
  // 503 moves ahead with a count of 2. The other two tie at 1 and keep their input order, because
  // the sort is stable.
  expect(groupFailureReasons([...files, { path: '', raw: '', reason: 'timeout' }])).toEqual([
    { reason: 'http', status: 503, count: 2 },
    { reason: 'http', status: 404, count: 1 },
    { reason: 'timeout', count: 1 },
  ]);
});

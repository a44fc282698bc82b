import { gt, valid } from 'semver';
import type { UpdateLockState } from '../../../bridge/records/updater.ts';
import { isOlder } from './channels.ts';

const DAY_MS = 24 * 60 * 60 * 1000;
/** While the machine's clock shows an earlier time, nothing is locked: the clock may be wrong. */
const POLICY_DATE = 1_789_394_627_223;
const GRACE_MS = 7 * DAY_MS;
const STALE_MS = 28 * DAY_MS;

export interface LockFacts {
  now: number;
  version: string;
  /** Empty while unknown. */
  latestVersion: string;
  minimumSupportedVersion: string | undefined;
  installedAt: number;
  lastVerifiedAt: number;
  hasEverVerified: boolean;
  /** Whether this run's first check for updates has ended. */
  isFirstCheckOver: boolean;
}

/** Whether the launcher may be used as it is, or must be updated first. */
export function evaluateUpdateLock(facts: LockFacts): UpdateLockState {
  const { now, version, latestVersion } = facts;
  const open = (reason: UpdateLockState['reason']) => ({ locked: false, reason });
  const locked = (reason: UpdateLockState['reason']) => ({ locked: true, reason });
  if (now < POLICY_DATE) return open('clock-sanity');
  if (valid(version) && valid(latestVersion) && gt(version, latestVersion)) return open('ahead');
  if (isOlder(version, facts.minimumSupportedVersion)) return locked('policy');
  if (facts.isFirstCheckOver && !facts.hasEverVerified) return locked('unverified');
  if (now - facts.installedAt < GRACE_MS) return open('grace');
  if (now - facts.lastVerifiedAt > STALE_MS) return locked('stale');
  return open('none');
}

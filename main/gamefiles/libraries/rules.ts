import type { Rule } from '../../../bridge/records/version-json.ts';
import type { Platform } from './platform.ts';

/** The last rule that matches decides; where there are rules and none matches, the answer is no. */
export function rulesAllow(
  rules: readonly Rule[] | undefined,
  platform: Platform,
  features: Readonly<Record<string, boolean>> = {},
): boolean {
  if (!rules?.length) return true;
  const last = rules.findLast((rule) => matches(rule, platform, features));
  return last?.action === 'allow';
}

/** Compares releases such as "10.0.19045" part by part: -1, 0 or 1. */
export function compareOsVersions(a: string, b: string): number {
  const left = a.split('.');
  const right = b.split('.');
  for (let at = 0; at < Math.max(left.length, right.length); at++) {
    const difference = leadingNumber(left[at]) - leadingNumber(right[at]);
    if (difference !== 0) return Math.sign(difference);
  }
  return 0;
}

function matches(
  { os, features: wanted = {} }: Rule,
  platform: Platform,
  features: Readonly<Record<string, boolean>>,
): boolean {
  if (os && !matchesSystem(os, platform)) return false;
  // A feature that is missing from `features` matches neither true nor false.
  return Object.entries(wanted).every(([name, value]) => features[name] === value);
}

function matchesSystem(os: NonNullable<Rule['os']>, platform: Platform): boolean {
  if (os.name !== undefined && os.name !== platform.os) return false;
  if (os.arch !== undefined && os.arch !== platform.arch) return false;
  if (os.version !== undefined && !findsIn(platform.version, os.version)) return false;
  const { min, max } = os.versionRange ?? {};
  if (min !== undefined && compareOsVersions(platform.version, min) < 0) return false;
  return max === undefined || compareOsVersions(platform.version, max) < 0;
}

/**
 * The game and its loaders use simple expressions such as "^10\\." and "^10\\.5\\.\\d$". Any other
 * counts as no match, because testing a stranger's expression could take hours.
 */
function findsIn(release: string, version: string): boolean {
  // In a stranger's version file, `version` may be a number.
  const expression = String(version);
  return isPlain(expression) && new RegExp(expression).test(release);
}

/** Whether an expression is quick to test: few groups and repetitions, and no repeated group. */
function isPlain(expression: string): boolean {
  if (expression.length > 100 || /\)[*+?{]/.test(expression)) return false;
  return expression.replaceAll('(?:', '(').split(/[(*+?{]/).length <= 3;
}

function leadingNumber(part = ''): number {
  return Number(/^\d+/.exec(part)?.[0] ?? 0);
}

import { isOlderRuntime } from './older-java.ts';

/** The game vendor's Windows program that asks for the dedicated graphics card. */
export const JAVA_WRAPPER_COMPONENT = 'minecraft-java-exe';

const OLD_GAMMA = 'java-runtime-gamma-snapshot';

/** Returns today's name of a runtime: instances and versions may still use an old name. */
export function canonicalRuntimeComponent(component: string): string {
  return component === OLD_GAMMA ? 'java-runtime-gamma' : component;
}

/** Whether a runtime is left out of the lists that players see. */
export function isHiddenComponent(component: string): boolean {
  return [JAVA_WRAPPER_COMPONENT, OLD_GAMMA].includes(component) || isOlderRuntime(component);
}

/** Whether a name is safe for a folder: deleting a runtime removes the folder of that name. */
export function isComponentName(name: unknown): name is string {
  return typeof name === 'string' && /^[A-Za-z0-9_-][A-Za-z0-9_.-]*$/.test(name);
}

/** 8 for "1.8.0_51", 17 for "17.0.8". */
export function javaMajorFromVersionName(name: string): number | null {
  const [, first, second] = /^(\d+)(?:\.(\d+))?/.exec(name) ?? [];
  if (first === undefined) return null;
  return Number(first) === 1 && second !== undefined ? Number(second) : Number(first);
}

/** The version decides, then the build: "25.0.1+8" is newer than "25+36". Returns -1, 0 or 1. */
export function compareJavaVersions(a: string, b: string): number {
  const [version = '', build = ''] = a.split('+');
  const [otherVersion = '', otherBuild = ''] = b.split('+');
  return (
    compareNumbers(numbersOf(version), numbersOf(otherVersion)) ||
    compareNumbers(numbersOf(build), numbersOf(otherBuild))
  );
}

function compareNumbers(left: number[], right: number[]): number {
  for (let at = 0; at < Math.max(left.length, right.length); at++) {
    const difference = (left[at] ?? 0) - (right[at] ?? 0);
    if (difference !== 0) return Math.sign(difference);
  }
  return 0;
}

/** "8u51" and "1.8.0_51" are other names of "8.0.51". */
function numbersOf(version: string): number[] {
  return version
    .replace(/^1\./, '')
    .replace(/^(\d+)u/, '$1.0.')
    .split(/[._-]/)
    .map((part) => Number.parseInt(part, 10) || 0);
}

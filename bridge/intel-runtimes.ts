/**
 * On ARM processors, macOS and Windows also run programs for Intel processors. The name of a Java runtime
 * for Intel is its component's name with this mark at the end.
 */
const MARK = '@intel';

export function intelRuntime(component: string): string {
  return component + MARK;
}

export function isIntelRuntime(name: string): boolean {
  return name.endsWith(MARK);
}

/** Returns "jre-legacy" both for "jre-legacy" and for "jre-legacy@intel". */
export function componentOf(name: string): string {
  return isIntelRuntime(name) ? name.slice(0, -MARK.length) : name;
}

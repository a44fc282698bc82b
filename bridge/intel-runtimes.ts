/**
 * Macs and Windows also run programs for Intel's processors on ARM's. Java runtimes then come in two
 * sets: those for Intel are named by their component and this mark.
 */
const MARK = '@intel';

export function intelRuntime(component: string): string {
  return component + MARK;
}

export function isIntelRuntime(name: string): boolean {
  return name.endsWith(MARK);
}

/** "jre-legacy" for both runtimes of that component. */
export function componentOf(name: string): string {
  return isIntelRuntime(name) ? name.slice(0, -MARK.length) : name;
}

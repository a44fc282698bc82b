/** Instances and versions may still name this runtime as it was called at first. */
export function canonicalRuntimeComponent(component: string): string {
  return component === 'java-runtime-gamma-snapshot' ? 'java-runtime-gamma' : component;
}

/** From texts such as "8u51", "17.0.8" and "21"; 0 when there is none. */
export function javaMajorVersion(version: string): number {
  if (/^8[u.]/.test(version)) return 8;
  return Number(/^\d+/.exec(version)?.[0] ?? 0);
}

/** "java-runtime-gamma" is "Gamma". */
export function javaRuntimeDisplayName(component: string): string {
  const name = /^(?:java-runtime-|jre-)(.+)$/.exec(component)?.[1];
  return name ? name[0]!.toUpperCase() + name.slice(1) : component;
}

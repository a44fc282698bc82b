/** Reads versions such as "8u51" and "17.0.8". Returns 0 if the text starts with no digit. */
export function javaMajorVersion(version: string): number {
  if (/^8[u.]/.test(version)) return 8;
  return Number(/^\d+/.exec(version)?.[0] ?? 0);
}

/** "java-runtime-gamma" is "Gamma". */
export function javaRuntimeDisplayName(component: string): string {
  const name = /^(?:java-runtime-|jre-)(.+)$/.exec(component)?.[1];
  return name ? name[0]!.toUpperCase() + name.slice(1) : component;
}

import { api } from '../../../base/api.ts';

/** Returns the installed version, such as "17.0.8", else the one to download; empty if unknown. */
export async function javaVersionOf(
  component: string,
  { isInstalled }: { isInstalled: boolean },
): Promise<string> {
  try {
    const installed = isInstalled && (await api.java.getInstalledVersion(component));
    return installed || ((await api.java.getInfo(component))?.version.name ?? '');
  } catch {
    // The runtime is then listed without its version.
    return '';
  }
}

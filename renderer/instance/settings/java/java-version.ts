import { api } from '../../../base/api.ts';

/** Such as "17.0.8", of the installed runtime, else of the one that can be had; empty when unknown. */
export async function javaVersionOf(
  component: string,
  { isInstalled }: { isInstalled: boolean },
): Promise<string> {
  try {
    const installed = isInstalled && (await api.java.getInstalledVersion(component));
    return installed || ((await api.java.getInfo(component))?.version.name ?? '');
  } catch {
    // Lists show the runtime without its version.
    return '';
  }
}

import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { platformInfo } from '../base/platform-info.ts';
import type { DBus } from './linux/dbus.ts';

const run = promisify(execFile);

const SETTINGS = 'org.freedesktop.portal.Settings';
const APPEARANCE = 'org.freedesktop.appearance';

export async function systemColorScheme(bus: DBus | undefined): Promise<'light' | 'dark'> {
  try {
    return (await prefersDark(bus)) ? 'dark' : 'light';
  } catch {
    // Some systems have no colour scheme. The program's own look is dark.
    return 'dark';
  }
}

/** Calls the listener when the system's colour scheme changes. Only Linux reports that. */
export async function onSystemColorScheme(
  bus: DBus | undefined,
  listener: () => void,
): Promise<void> {
  await bus?.onSignal({ interface: SETTINGS, member: 'SettingChanged' }, ([group]) => {
    if (group === APPEARANCE) listener();
  });
}

async function prefersDark(bus: DBus | undefined): Promise<boolean> {
  if (platformInfo.isMacOS) {
    const { stdout } = await run('defaults', ['read', '-g', 'AppleInterfaceStyle']).catch(
      // The entry exists in dark mode only.
      () => ({ stdout: 'Light' }),
    );
    return stdout.trim() === 'Dark';
  }
  if (platformInfo.isWindows) return (await import('./win32/apps-theme.ts')).windowsPrefersDark();
  if (!bus) return true;
  const [scheme] = await bus.call({
    destination: 'org.freedesktop.portal.Desktop',
    path: '/org/freedesktop/portal/desktop',
    interface: SETTINGS,
    member: 'Read',
    signature: 'ss',
    args: [APPEARANCE, 'color-scheme'],
  });
  const PREFERS_DARK = 1;
  return scheme === PREFERS_DARK;
}

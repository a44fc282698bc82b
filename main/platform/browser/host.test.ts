import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { platformInfo } from '../../base/platform-info.ts';
import { findBrowsers } from './find.ts';
import { argumentsForOwnBrowser, BrowserHost } from './host.ts';

test.each([
  ['https://example.org/a', false, ['https://example.org/a']],
  ['https://tarnwick.localhost/main.html', true, undefined],
  ['chrome://newtab/', true, []],
  ['edge://new-tab-page/', true, []],
  ['chrome://newtab/', false, undefined],
  ['chrome://settings/', true, undefined],
])('when %s opens (macOS: %s), the player’s own browser gets %j', (address, isMacOS, args) => {
  expect(argumentsForOwnBrowser(address, { isMacOS })).toEqual(args);
});

test.runIf(platformInfo.isLinux)(
  'a browser that answers but opens no window gives way to another one',
  async () => {
    const folder = mkdtempSync(path.join(tmpdir(), 'host-'));
    const host = new BrowserHost({
      profileDir: path.join(folder, 'profile'),
      isHeadless: true,
      debuggingPort: undefined,
      onStart: () => undefined,
      onEvent: () => undefined,
    });
    const other = findBrowsers()[0]!;
    const windowless = path.join(folder, 'chromium');
    const script = `#!/bin/sh
for argument; do
  shift
  case $argument in --app=*) argument=--no-startup-window ;; esac
  set -- "$@" "$argument"
done
exec "${other}" "$@"
`;
    writeFileSync(windowless, script, { mode: 0o755 });
    vi.stubEnv('PATH', `${folder}:${process.env.PATH}`);
    expect(host.file).toBe(windowless);
    host.startEarly();
    await vi.waitUntil(() => host.file === other, { timeout: 50_000 });
    vi.unstubAllEnvs();
    await host.close();
    rmSync(folder, { recursive: true });
  },
  60_000,
);

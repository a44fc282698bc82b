/*
 * Checks which addresses go to the player's own browser, then runs `BrowserHost` against shell
 * scripts that stand in for a browser. The setup makes a temporary folder, puts it first in `PATH`
 * and creates the host. Each test then writes its own script there before it calls `startEarly`,
 * so the host starts that script. Two of the scripts pass control on to the real browser.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { until } from '../../../tests/until.ts';
import { platformInfo } from '../../base/platform-info.ts';
import { findBrowsers } from './find.ts';
import { argumentsForOwnBrowser, BrowserHost } from './host.ts';

// `undefined` means that nothing opens, while an empty list starts the browser without an address.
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

describe.runIf(platformInfo.isLinux)('with a script in the place of the browser', () => {
  let folder: string;
  let profileDir: string;
  let browser: string;
  let script: string;
  let host: BrowserHost;

  beforeEach(() => {
    folder = mkdtempSync(path.join(tmpdir(), 'host-'));
    profileDir = path.join(folder, 'profile');
    // Looked up before any script exists: a script that found itself here would start itself
    // without end.
    browser = findBrowsers()[0]!;
    script = path.join(folder, 'chromium');
    vi.stubEnv('PATH', `${folder}:${process.env.PATH}`);
    host = new BrowserHost({
      profileDir,
      isHeadless: true,
      debuggingPort: undefined,
      onStart: () => undefined,
      onEvent: () => undefined,
    });
  });
  afterEach(async () => {
    vi.unstubAllEnvs();
    vi.restoreAllMocks();
    // Waits for the browser's end, so that nothing writes into the folder while it is removed.
    await host.close();
    rmSync(folder, { recursive: true });
  });

  test('a browser that answers but opens no window gives way to another one', async () => {
    // Each round moves one argument from the front to the back, so the order stays: `a --app=x b`
    // becomes `a --no-startup-window b`.
    const windowless = `#!/bin/sh
for argument; do
  shift
  case $argument in --app=*) argument=--no-startup-window ;; esac
  set -- "$@" "$argument"
done
exec "${browser}" "$@"
`;
    writeFileSync(script, windowless, { mode: 0o755 });
    expect(host.file).toBe(script);
    await host.startEarly();
    // `startEarly` resolves once the script runs. The host gives up only after 20 s without a
    // window, hence the long limit.
    await vi.waitUntil(() => host.file === browser, { timeout: 50_000 });
  }, 60_000);

  test('the browser of an ordinary user has its sandbox', async () => {
    const noted = path.join(folder, 'arguments');
    // The script waits for the request to end. The real browser could not run here for root.
    const noting = `#!/bin/sh\necho "$@" > "${noted}"\nexec grep -qz Browser.close <&3\n`;
    writeFileSync(script, noting, { mode: 0o755 });
    vi.spyOn(process, 'getuid').mockReturnValue(1000);
    await host.startEarly();
    // The script may not have written its file when `startEarly` resolves, but it has when it
    // ends.
    await host.close();
    expect(readFileSync(noted, 'utf8')).not.toContain('--no-sandbox');
  });

  test('the browser calls nobody at its start', async () => {
    const calls = path.join(folder, 'calls.json');
    const logged = `#!/bin/sh\nexec "${browser}" --log-net-log="${calls}" "$@"\n`;
    writeFileSync(script, logged, { mode: 0o755 });
    // Most browsers search with Google, but not those of some Linux systems.
    const google = {
      short_name: 'Google',
      keyword: 'google.com',
      prepopulate_id: 1,
      url: 'https://www.google.com/search?q={searchTerms}',
    };
    const preferences = { default_search_provider_data: { template_url_data: google } };
    mkdirSync(path.join(profileDir, 'Default'), { recursive: true });
    writeFileSync(path.join(profileDir, 'Default', 'Preferences'), JSON.stringify(preferences));

    const expectNobodyCalled = () => {
      const called = readFileSync(calls, 'utf8').matchAll(/"(?:url|host)":"\w+:\/\/([^/:"]+)/g);
      const names = new Set([...called].map(([, name]) => name));
      expect(names).toEqual(new Set(['127.0.0.1', 'tarnwick.localhost']));
    };

    await host.startEarly();
    await until(expectNobodyCalled);
    // Others would be called about now.
    await sleep(1000);
    // Ending the browser completes the log, so the second check also covers late entries.
    await host.close();
    expectNobodyCalled();
  });
});

import { once } from 'node:events';
import { createServer, type AddressInfo } from 'node:net';
import { expect, onTestFinished, test, vi } from 'vitest';
import { findProxySettings, proxyOfEnvironment, proxyOfSystem } from './proxy-settings.ts';

const HERE = 'localhost,127.0.0.1,[::1]';

test.each<[string, NodeJS.ProcessEnv, object | undefined]>([
  ['none is set', { http_proxy: '', NO_PROXY: 'a.example' }, undefined],
  [
    'a host without "http://", and exceptions',
    { HTTPS_PROXY: 'proxy:3128', no_proxy: 'a.example .b.example' },
    { httpsProxy: 'http://proxy:3128', noProxy: `${HERE},a.example,.b.example` },
  ],
  [
    '"all_proxy" serves where no other is set',
    { http_proxy: 'http://me:secret@proxy:1', all_proxy: 'socks5h://other:2' },
    { httpProxy: 'http://me:secret@proxy:1', httpsProxy: 'socks5://other:2', noProxy: HERE },
  ],
  ['all hosts are excepted', { http_proxy: 'proxy:1', no_proxy: '*' }, { noProxy: '*' }],
])('a proxy of the environment: %s', (_name, env, expected) => {
  const found = proxyOfEnvironment(env);
  if (expected) expect(found).toMatchObject(expected);
  else expect(found).toBeUndefined();
});

test('a proxy of the environment counts only while something listens there', async () => {
  const proxy = createServer().listen(0, '127.0.0.1');
  await once(proxy, 'listening');
  const address = `http://me:secret@127.0.0.1:${(proxy.address() as AddressInfo).port}`;
  vi.stubEnv('https_proxy', address);
  onTestFinished(() => void vi.unstubAllEnvs());
  const found = await findProxySettings();
  expect(found).toMatchObject({ httpsProxy: address });
  proxy.close();
  await once(proxy, 'close');
  expect(await findProxySettings()).not.toEqual(found);
});

const registry = (enabled: string, server: string): string => `
HKEY_CURRENT_USER\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings
    MigrateProxy    REG_DWORD    0x1
    ProxyEnable    REG_DWORD    ${enabled}
    ProxyServer    REG_SZ    ${server}
    ProxyOverride    REG_SZ    *.corp;<local>\r
`;

const scutil = `<dictionary> {
  ExceptionsList : <array> {
    0 : *.corp
    1 : <local>
  }
  HTTPEnable : 0
  HTTPPort : 1
  HTTPProxy : off
  HTTPSEnable : 1
  HTTPSPort : 8080
  HTTPSProxy : proxy
}
`;

const gnome = (mode: string): string => `org.gnome.system.proxy autoconfig-url ''
org.gnome.system.proxy ignore-hosts ['*.corp', '<local>']
org.gnome.system.proxy mode '${mode}'
org.gnome.system.proxy.http host ''
org.gnome.system.proxy.http port 8080
org.gnome.system.proxy.https host 'proxy'
org.gnome.system.proxy.https port 8080
org.gnome.system.proxy.socks host ''
org.gnome.system.proxy.socks port 0
`;

const kde = (type: number): string => `[Proxy Settings]
NoProxyFor=*.corp,<local>
ProxyType=${type}
httpProxy=
httpsProxy=http://proxy 8080
socksProxy=
`;

test.each([
  ['win32', registry('0x1', 'http=;https=proxy:8080'), registry('0x0', 'proxy:8080')],
  ['darwin', scutil, scutil.replace('HTTPSEnable : 1', 'HTTPSEnable : 0')],
  ['linux', gnome('manual'), gnome('none')],
  ['linux', kde(1), kde(2)],
] as const)('the system’s proxy settings are read on %s', (platform, on, off) => {
  const expected = { httpsProxy: 'http://proxy:8080', noProxy: `${HERE},*.corp,<local>` };
  expect(proxyOfSystem(platform, on)).toEqual({ httpProxy: undefined, ...expected });
  expect(proxyOfSystem(platform, off)).toBeUndefined();
});

test('one proxy of Windows can serve for everything', () => {
  expect(proxyOfSystem('win32', registry('0x1', 'proxy:80'))).toMatchObject({
    httpProxy: 'http://proxy:80',
    httpsProxy: 'http://proxy:80',
  });
  expect(proxyOfSystem('win32', registry('0x1', 'socks=proxy:1080'))).toMatchObject({
    httpsProxy: 'socks5://proxy:1080',
  });
});

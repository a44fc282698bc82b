import { execFile } from 'node:child_process';
import { once } from 'node:events';
import { readFile } from 'node:fs/promises';
import { connect } from 'node:net';
import { homedir } from 'node:os';
import path from 'node:path';
import { promisify } from 'node:util';
import { errorMessage } from '../errors.ts';
import { createLogger } from '../log.ts';
import { platformInfo, type PlatformName } from '../platform-info.ts';
import { windowsProgram } from '../windows-program.ts';

const log = createLogger('Net');

/** Which way requests leave the machine. Without a proxy they go straight. */
export interface ProxySettings {
  /** For plain http, and for https too when that has no proxy of its own. */
  httpProxy?: string | undefined;
  httpsProxy?: string | undefined;
  /** Hosts that are reached without a proxy, separated by commas. */
  noProxy: string;
}

/** Always reached without a proxy: test servers and the player's own servers run here. */
const THIS_MACHINE = ['localhost', '127.0.0.1', '[::1]'];
const COMMAND_TIMEOUT_MS = 3000;
const PROXY_TIMEOUT_MS = 3000;

/**
 * The environment's proxy if it answers, else the one that is set for the whole system. Returns
 * `known` when the system's settings can't be read.
 */
export async function findProxySettings(known?: ProxySettings): Promise<ProxySettings | undefined> {
  const found = proxyOfEnvironment(process.env);
  if (found && (await isInUse(found))) return found;
  try {
    return proxyOfSystem(platformInfo.platform, await readSystemSettings());
  } catch (error) {
    // This also happens on systems that have no such settings.
    log.debug('No proxy settings of the system:', errorMessage(error));
    return known;
  }
}

/**
 * Some programs set a proxy in the environment for good. When it no longer runs, only few programs
 * still try to reach it, so the player doesn't notice.
 */
async function isInUse({ httpProxy, httpsProxy }: ProxySettings): Promise<boolean> {
  try {
    // Nearly all requests go over https.
    const { protocol, hostname, port } = new URL(httpsProxy || httpProxy || '');
    const socket = connect({
      host: hostname.replace(/^\[|\]$/g, ''),
      port: Number(port) || (protocol === 'https:' ? 443 : 80),
    });
    const signal = AbortSignal.timeout(PROXY_TIMEOUT_MS);
    await once(socket, 'connect', { signal }).finally(() => socket.destroy());
    return true;
  } catch (error) {
    log.warn('The proxy of the environment is left out:', errorMessage(error));
    return false;
  }
}

export function proxyOfEnvironment(env: NodeJS.ProcessEnv): ProxySettings | undefined {
  const read = (name: string): string | undefined => env[name] || env[name.toUpperCase()];
  return settings({
    http: read('http_proxy'),
    https: read('https_proxy'),
    others: read('all_proxy'),
    direct: read('no_proxy')?.split(/[,\s]+/),
  });
}

/** Finds the proxy in the text of the system's settings. Scripts that choose a proxy aren't run. */
export function proxyOfSystem(platform: PlatformName, text: string): ProxySettings | undefined {
  if (platform === 'win32') return fromRegistry(text);
  if (platform === 'darwin') return fromScutil(text);
  return text.includes('[Proxy Settings]') ? fromKde(text) : fromGnome(text);
}

async function readSystemSettings(): Promise<string> {
  const options = { timeout: COMMAND_TIMEOUT_MS, windowsHide: true };
  const run = async (program: string, ...args: string[]): Promise<string> =>
    (await promisify(execFile)(program, args, options)).stdout;
  if (platformInfo.isWindows) {
    const key = String.raw`HKCU\Software\Microsoft\Windows\CurrentVersion\Internet Settings`;
    return run(windowsProgram('reg.exe'), 'query', key);
  }
  if (platformInfo.isMacOS) return run('/usr/sbin/scutil', '--proxy');
  if (process.env.XDG_CURRENT_DESKTOP?.includes('KDE')) {
    const config = process.env.XDG_CONFIG_HOME || path.join(homedir(), '.config');
    return readFile(path.join(config, 'kioslaverc'), 'utf8');
  }
  return run('gsettings', 'list-recursively', 'org.gnome.system.proxy');
}

function fromRegistry(text: string): ProxySettings | undefined {
  const read = (name: string): string | undefined =>
    new RegExp(String.raw`^\s*${name}\s+REG_\w+\s+(.*?)\s*$`, 'm').exec(text)?.[1];
  if (read('ProxyEnable') !== '0x1') return undefined;
  const server = read('ProxyServer') ?? '';
  // Either one proxy for everything, or "http=host:port;https=host:port;socks=host:port".
  const each = new Map(server.split(';').map((part) => part.split('=', 2) as [string, string]));
  return settings({
    http: each.get('http'),
    https: each.get('https'),
    others: server.includes('=') ? socks(each.get('socks')) : server,
    direct: read('ProxyOverride')?.split(';'),
  });
}

function fromScutil(text: string): ProxySettings | undefined {
  const read = (name: string): string | undefined =>
    new RegExp(String.raw`^\s*${name} : (.*?)\s*$`, 'm').exec(text)?.[1];
  const server = (kind: string): string | undefined =>
    read(`${kind}Enable`) === '1' ? `${read(`${kind}Proxy`)}:${read(`${kind}Port`)}` : undefined;
  const exceptions = /ExceptionsList : <array> \{([^}]*)\}/.exec(text)?.[1] ?? '';
  return settings({
    http: server('HTTP'),
    https: server('HTTPS'),
    others: socks(server('SOCKS')),
    direct: Array.from(exceptions.matchAll(/^\s*\d+ : (.*?)\s*$/gm), ([, host]) => host!),
  });
}

function fromGnome(text: string): ProxySettings | undefined {
  const read = (key: string): string | undefined =>
    new RegExp(String.raw`^org\.gnome\.system\.proxy${key} '?(.*?)'?$`, 'm').exec(text)?.[1];
  if (read(' mode') !== 'manual') return undefined;
  const server = (kind: string): string | undefined => {
    const host = read(`.${kind} host`);
    return host && `${host}:${read(`.${kind} port`)}`;
  };
  return settings({
    http: server('http'),
    https: server('https'),
    others: socks(server('socks')),
    direct: Array.from(read(' ignore-hosts')?.matchAll(/'([^']+)'/g) ?? [], ([, host]) => host!),
  });
}

function fromKde(text: string): ProxySettings | undefined {
  const read = (name: string): string | undefined =>
    new RegExp(String.raw`^${name}=(.+)$`, 'm').exec(text)?.[1]?.trim();
  if (read('ProxyType') !== '1') return undefined;
  // KDE separates host and port by a space.
  const server = (kind: string): string | undefined => read(`${kind}Proxy`)?.replace(' ', ':');
  return settings({
    http: server('http'),
    https: server('https'),
    others: socks(server('socks')),
    direct: read('NoProxyFor')?.split(','),
  });
}

function socks(server: string | undefined): string | undefined {
  return server && `socks5://${server.replace(/^\w+:\/\//, '')}`;
}

function settings(found: {
  http: string | undefined;
  https: string | undefined;
  /** The proxy to use where `http` or `https` is missing. */
  others: string | undefined;
  direct: string[] | undefined;
}): ProxySettings | undefined {
  const { http, https, others, direct = [] } = found;
  if (!http && !https && !others) return undefined;
  return {
    httpProxy: toAddress(http || others),
    httpsProxy: toAddress(https || others),
    noProxy: direct.includes('*') ? '*' : [...THIS_MACHINE, ...direct].join(','),
  };
}

/** Adds the `http://` that many settings lack, and writes every kind of SOCKS as `socks5`. */
function toAddress(server: string | undefined): string | undefined {
  if (!server) return undefined;
  const address = server.includes('://') ? server : `http://${server}`;
  return address.replace(/^socks\w*:/, 'socks5:');
}

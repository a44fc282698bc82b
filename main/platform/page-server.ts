import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { VIDEO_PLAYERS } from '../../bridge/public-hosts.ts';
import { customAddress, PAGE_ORIGIN } from '../../bridge/scheme-address.ts';
import { errorCode, errorMessage } from '../base/errors.ts';
import { safeJoinInside } from '../base/files/safe-paths.ts';
import { createLogger } from '../base/log.ts';
import type { SchemeResponse } from './platform.ts';

const log = createLogger('Windows/Pages');

const CONTENT_TYPES: Record<string, string> = {
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.ico': 'image/x-icon',
  '.woff2': 'font/woff2',
  '.mp4': 'video/mp4',
  '.webm': 'video/webm',
  '.mp3': 'audio/mpeg',
  '.ogg': 'audio/ogg',
};

/** The only page that may load pictures and videos from the web. */
const WEB_PAGE = 'main.html';

/** Returns a page's content security policy: only the program's own scripts may run. */
function policyOf(name: string): string {
  const isWebPage = name === WEB_PAGE;
  const web = isWebPage ? 'https:' : '';
  const players = isWebPage ? VIDEO_PLAYERS.join(' ') : '';
  return [
    "default-src 'none'",
    "script-src 'self'",
    "style-src 'self' 'unsafe-inline'",
    "font-src 'self'",
    `img-src 'self' data: ${web}`,
    `media-src 'self' ${web}`,
    // A page first checks with a request whether a video player can be reached.
    `connect-src 'self' ${players}`,
    `frame-src ${players || "'none'"}`,
    "base-uri 'none'",
    "form-action 'none'",
    "frame-ancestors 'none'",
  ].join('; ');
}

/** What a request of a page is for, in the browser's words. */
export type ResourceType = 'Document' | 'Script' | 'Stylesheet' | 'Image' | 'Fetch' | (string & {});

export interface PageRequest {
  method: string;
  url: string;
  resourceType: ResourceType;
}

/** Answers the pages' requests: for the program's own files, and for addresses of custom schemes. */
export class PageServer {
  readonly #pagesDir: string;
  readonly #iconFile: string | undefined;
  readonly #madePages = new Map<string, string>();
  readonly #schemes = new Map<string, (url: string) => Promise<SchemeResponse>>();

  constructor(options: { pagesDir: string; iconFile?: string | undefined }) {
    this.#pagesDir = options.pagesDir;
    this.#iconFile = options.iconFile;
  }

  handleScheme(scheme: string, handler: (url: string) => Promise<SchemeResponse>): void {
    this.#schemes.set(scheme, handler);
  }

  /** Serves a page that the program makes itself, until `removePage` is called. */
  addPage(path: string, html: string): void {
    this.#madePages.set(PAGE_ORIGIN + path, html);
  }

  removePage(path: string): void {
    this.#madePages.delete(PAGE_ORIGIN + path);
  }

  async answer({ method, url, resourceType }: PageRequest): Promise<SchemeResponse> {
    if (method !== 'GET' && method !== 'HEAD') return refusal(405, 'Method not allowed');
    const made = this.#madePages.get(url);
    if (made) return page(made);
    const custom = customAddress(url);
    // Custom schemes serve files of players and websites: pages may show them, but never run them.
    if (custom && !['Image', 'Media', 'Fetch', 'XHR', 'Font', 'Other'].includes(resourceType)) {
      return refusal(403, 'Forbidden');
    }
    return custom ? this.#askScheme(custom) : this.#readPageFile(url, resourceType);
  }

  async #askScheme(custom: { scheme: string; address: string }): Promise<SchemeResponse> {
    const handler = this.#schemes.get(custom.scheme);
    if (!handler) return refusal(404, 'Not found');
    try {
      return await handler(custom.address);
    } catch (error) {
      log.error(`${custom.scheme} handler failed:`, error);
      return refusal(500, 'Error');
    }
  }

  async #readPageFile(url: string, resourceType: ResourceType): Promise<SchemeResponse> {
    if (!url.startsWith(`${PAGE_ORIGIN}/`)) return refusal(403, 'Forbidden');
    let file: string;
    try {
      const name = decodeURIComponent(new URL(url).pathname.slice(1));
      file =
        name === 'favicon.ico' && this.#iconFile
          ? this.#iconFile
          : safeJoinInside(this.#pagesDir, name);
    } catch {
      return refusal(403, 'Forbidden');
    }
    const extension = path.extname(file).toLowerCase();
    // A picture or script opened as a page of its own would have no content security policy.
    if (resourceType === 'Document' && extension !== '.html') return refusal(403, 'Forbidden');
    try {
      const bytes = await readFile(file);
      if (extension === '.html') return page(bytes, path.basename(file));
      const type = CONTENT_TYPES[extension] ?? 'application/octet-stream';
      return { status: 200, headers: { 'content-type': type }, body: bytes };
    } catch (error) {
      // A missing picture isn't logged: texts from the web may name some that don't exist.
      const isNeeded = ['Document', 'Script', 'Stylesheet'].includes(resourceType);
      if (isNeeded || errorCode(error) !== 'ENOENT') {
        log.warn(`${file} can't be read:`, errorMessage(error));
      }
      return refusal(404, 'Not found');
    }
  }
}

function page(html: Uint8Array | string, name = ''): SchemeResponse {
  return {
    status: 200,
    headers: {
      'content-type': 'text/html; charset=utf-8',
      'content-security-policy': policyOf(name),
    },
    body: html,
  };
}

function refusal(status: number, body: string): SchemeResponse {
  return { status, headers: { 'content-type': 'text/plain' }, body };
}

import { externalLinkStore } from '../external-link-store.svelte.ts';

const MIDDLE_BUTTON = 1;

/** CurseForge sends readers through this path on their way to other sites. */
const REDIRECT_PATH = '/linkout';
/** The target of a redirect may be URL-encoded up to this many times more than usual. */
const MAX_EXTRA_ENCODINGS = 3;

/**
 * Keeps links in a text by strangers from replacing the launcher's page: the user is asked before a
 * web link opens, and other links do nothing. Returns the function that stops listening.
 */
export function interceptLinks(element: HTMLElement): () => void {
  const follow = (event: MouseEvent) => {
    if (event.type === 'auxclick' && event.button !== MIDDLE_BUTTON) return;
    const link = (event.target as Element).closest('a, area');
    if (!link || !element.contains(link)) return;
    event.preventDefault();
    const target = externalLinkTarget(link);
    if (target) externalLinkStore.open(target);
  };
  element.addEventListener('click', follow);
  element.addEventListener('auxclick', follow);
  return () => {
    element.removeEventListener('click', follow);
    element.removeEventListener('auxclick', follow);
  };
}

/** Returns the web address that a link leads to, or null if it doesn't lead to a website. */
export function externalLinkTarget(link: Element): string | null {
  // Links in SVG pictures may have the older `xlink:href`.
  const written = link.getAttribute('href') ?? link.getAttribute('xlink:href');
  if (!written || written.startsWith('#')) return null;
  try {
    const address = new URL(written, document.baseURI);
    const isRedirect = address.pathname === REDIRECT_PATH;
    if (!isRedirect && address.origin === location.origin) return null;
    const target = isRedirect ? redirectTarget(address) : address.href;
    return /^https?:\/\//i.test(target) ? target : null;
  } catch {
    // An invalid address leads nowhere.
    return null;
  }
}

function redirectTarget(address: URL): string {
  let target = address.searchParams.get('remoteUrl') ?? '';
  for (let round = 0; round < MAX_EXTRA_ENCODINGS; round++) {
    if (!/%[0-9a-f]{2}/i.test(target)) break;
    const decoded = decodeURIComponent(target);
    if (decoded === target) break;
    target = decoded;
  }
  return target;
}

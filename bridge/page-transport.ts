import type { Transport } from './client.ts';

/** The names and addresses by which a page and the back end find each other. */
export const PAGE_LINK = {
  /** A function that the back end puts into the page. */
  post: 'tarnwickPost',
  /** Functions that the page offers to the back end. */
  receive: 'tarnwickReceive',
  heldFile: 'tarnwickHeldFile',
  syncPath: '/@bridge/sync',
  filePath: '/@bridge/file/',
  textPath: '/@bridge/text/',
} as const;

/** Tokens for fetching a long text in pieces. Sent whole, the text would block the page. */
export interface HeldText {
  tokens: string[];
}

/** Declares the page's globals: the back end imports this file too, and has no browser types. */
interface PageGlobals {
  [PAGE_LINK.post](text: string): void;
  [PAGE_LINK.receive]?: (texts: (string | HeldText)[]) => void;
  [PAGE_LINK.heldFile]?: (token: string) => unknown;
  XMLHttpRequest: new () => {
    open(method: string, address: string, isAsync: boolean): void;
    send(body: string): void;
    readonly status: number;
    readonly responseText: string;
  };
}

const page = globalThis as unknown as PageGlobals;

export function createPageTransport(): Transport {
  return {
    post: (text) => page[PAGE_LINK.post](text),
    postSync: (text) => {
      const request = new page.XMLHttpRequest();
      request.open('POST', PAGE_LINK.syncPath, false);
      request.send(text);
      if (request.status !== 200) throw new Error('The launcher did not answer');
      return request.responseText;
    },
    onText: (listener) => {
      /** While a text is fetched, later ones wait, so that all arrive in their order. */
      let earlier: Promise<void> | undefined;
      const receive = (text: string | HeldText) => {
        if (typeof text === 'string' && !earlier) {
          listener(text);
          return;
        }
        const fetched = typeof text === 'string' ? text : fetchText(text);
        const delivery = Promise.allSettled([fetched, earlier]).then(([result]) => {
          if (earlier === delivery) earlier = undefined;
          if (result.status === 'fulfilled') listener(result.value);
          else console.error('A message of the launcher is lost:', result.reason);
        });
        earlier = delivery;
      };
      page[PAGE_LINK.receive] = (texts) => texts.forEach(receive);
    },
  };
}

async function fetchText({ tokens }: HeldText): Promise<string> {
  const decoder = new TextDecoder();
  let text = '';
  for (const token of tokens) {
    const answer = await fetch(PAGE_LINK.textPath + token);
    if (!answer.ok) throw new Error(`HTTP ${answer.status}`);
    // A piece may end within a letter.
    text += decoder.decode(await answer.arrayBuffer(), { stream: true });
  }
  return text;
}

const heldFiles = new Map<string, unknown>();

/** Returns the path of a dropped or picked `File`. It is empty for a file that a script made. */
export async function pathOfFile(file: object): Promise<string> {
  page[PAGE_LINK.heldFile] = (token) => heldFiles.get(token);
  const token = crypto.randomUUID();
  heldFiles.set(token, file);
  try {
    const answer = await fetch(PAGE_LINK.filePath + token);
    return answer.ok ? await answer.text() : '';
  } finally {
    heldFiles.delete(token);
  }
}

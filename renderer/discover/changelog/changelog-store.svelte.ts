/*
 * Holds one changelog request and the state of its answer, both reactive. Opening or retrying
 * starts a load, which sets the state to loading and later replaces it with text, an empty mark or
 * an error. A counter shared by all loads decides whether an answer may still be stored.
 */
import type { ContentPlatform } from '../../../bridge/records/content.ts';
import { getChangelog } from '../platform-requests.ts';

interface ChangelogRequest {
  source: ContentPlatform;
  projectId: string;
  /** On CurseForge the id of the file. */
  versionId: string;
  versionName: string;
}

type ChangelogState =
  | { kind: 'loading' }
  /** Markdown from Modrinth, HTML from CurseForge. */
  | { kind: 'ready'; text: string }
  | { kind: 'empty' }
  | { kind: 'error'; message: string };

/** Loads the changelog that `VersionChangelogDialog` shows. */
class ChangelogStore {
  #isOpen = $state(false);
  #request = $state.raw<ChangelogRequest>();
  #state = $state.raw<ChangelogState>({ kind: 'loading' });
  /** The number of the newest request. Answers to older requests are dropped. */
  #fetchToken = 0;

  get isOpen(): boolean {
    return this.#isOpen;
  }

  get source(): ContentPlatform {
    return this.#request?.source ?? 'modrinth';
  }

  get versionName(): string {
    return this.#request?.versionName ?? '';
  }

  get state(): ChangelogState {
    return this.#state;
  }

  open(request: ChangelogRequest): void {
    this.#request = request;
    this.#isOpen = true;
    void this.#load(request);
  }

  retry(): void {
    // The request outlives closing, so the open flag has to be checked too.
    if (this.#isOpen && this.#request) void this.#load(this.#request);
  }

  close(): void {
    this.#isOpen = false;
    // Makes a running load outdated, so its late answer can't change the state after closing.
    this.#fetchToken++;
  }

  async #load({ source, projectId, versionId }: ChangelogRequest): Promise<void> {
    const token = ++this.#fetchToken;
    this.#state = { kind: 'loading' };
    const answer = await getChangelog(source, projectId, versionId);
    if (token !== this.#fetchToken) return;
    // An error answer already has the shape of the error state.
    if (answer.kind === 'error') this.#state = answer;
    else if (answer.kind === 'ok' && answer.value.trim()) {
      this.#state = { kind: 'ready', text: answer.value };
    } else this.#state = { kind: 'empty' };
  }
}

export const changelogStore = new ChangelogStore();

import { SvelteMap } from 'svelte/reactivity';
import type {
  CrashFixId,
  CrashFixResult,
  LogInsights,
  ShareLogError,
  ShareLogResult,
} from '../../../bridge/records/crash.ts';
import { api } from '../../base/api.ts';

export interface CrashDialogData {
  instanceId: string;
  instanceName: string;
  /** The name of the crash report's file. Absent if the game wrote no crash report. */
  filename?: string;
  /** What the game was doing. */
  description?: string;
  /** The report's first exception. */
  error?: string;
  exitCode?: number;
}

/** `unavailable`: the fix can't be applied at all. `error`: another try may work. */
export type CrashFixState = 'idle' | 'applying' | 'done' | 'unavailable' | 'error';

export type CrashShareState = 'idle' | 'uploading' | 'done' | 'error';

type FixFailure = Extract<CrashFixResult, { ok: false }>['reason'];

const UNAVAILABLE_FIX_REASONS: ReadonlySet<FixFailure> = new Set([
  'unknown-fix',
  'instance-not-found',
  'not-applicable',
]);

/**
 * The crash on screen, with the fixes that the user asked for and the report that the user shared.
 * A new crash resets both, and late answers about an earlier crash are ignored.
 */
export class CrashDialogStore {
  #isOpen = $state(false);
  #data = $state.raw<CrashDialogData | null>(null);
  #shareState = $state<CrashShareState>('idle');
  #shareUrl = $state<string | null>(null);
  #shareError = $state<ShareLogError | null>(null);
  #insights = $state.raw<LogInsights | null>(null);
  readonly #fixStates = new SvelteMap<CrashFixId, CrashFixState>();

  get isOpen(): boolean {
    return this.#isOpen;
  }

  /** Stays after closing, so that the dialog doesn't change while it fades. */
  get data(): CrashDialogData | null {
    return this.#data;
  }

  get shareState(): CrashShareState {
    return this.#shareState;
  }

  /** The web page that shows the uploaded text. */
  get shareUrl(): string | null {
    return this.#shareUrl;
  }

  get shareError(): ShareLogError | null {
    return this.#shareError;
  }

  /** What the paste service found in the shared text. */
  get insights(): LogInsights | null {
    return this.#insights;
  }

  get anyFixApplied(): boolean {
    return [...this.#fixStates.values()].includes('done');
  }

  fixState(fixId: CrashFixId): CrashFixState {
    return this.#fixStates.get(fixId) ?? 'idle';
  }

  /** Opens the dialog. If it already shows a crash, the new one takes its place. */
  show(data: CrashDialogData): void {
    this.#data = data;
    this.#isOpen = true;
    this.#forget();
  }

  close(): void {
    this.#isOpen = false;
    this.#forget();
  }

  async applyFix(fixId: CrashFixId): Promise<void> {
    const crash = this.#data;
    if (!crash || this.fixState(fixId) === 'applying') return;
    this.#fixStates.set(fixId, 'applying');
    let state: CrashFixState;
    try {
      state = stateAfter(await api.game.applyCrashFix(crash.instanceId, fixId));
    } catch (error) {
      console.error('Failed to apply crash fix:', error);
      state = 'error';
    }
    if (this.#isShowing(crash)) this.#fixStates.set(fixId, state);
  }

  async share(): Promise<void> {
    const { instanceId, filename } = this.#data ?? {};
    if (!instanceId || !filename) return;
    await this.#upload(
      () => api.game.shareCrashReport(instanceId, filename),
      'Failed to share crash report:',
    );
  }

  /** Uploads the game's output, for a crash without a report. */
  async shareLogs(log: string): Promise<void> {
    const { instanceId } = this.#data ?? {};
    if (!instanceId || !log.trim()) return;
    await this.#upload(() => api.game.shareLog(instanceId, log), 'Failed to share game log:');
  }

  resetShare(): void {
    this.#shareState = 'idle';
    this.#shareUrl = null;
    this.#shareError = null;
    this.#insights = null;
  }

  async #upload(request: () => Promise<ShareLogResult>, failureText: string): Promise<void> {
    const crash = this.#data;
    if (!crash || this.#shareState === 'uploading') return;
    this.resetShare();
    this.#shareState = 'uploading';
    let result: ShareLogResult;
    try {
      result = await request();
    } catch (error) {
      console.error(failureText, error);
      result = { success: false, error: 'unknown' };
    }
    if (!this.#isShowing(crash)) return;
    if (result.success) {
      this.#shareUrl = result.url;
      this.#insights = result.insights ?? null;
    } else {
      this.#shareError = result.error;
    }
    this.#shareState = result.success ? 'done' : 'error';
  }

  #isShowing(crash: CrashDialogData): boolean {
    return this.#isOpen && this.#data === crash;
  }

  #forget(): void {
    this.resetShare();
    this.#fixStates.clear();
  }
}

function stateAfter(result: CrashFixResult): CrashFixState {
  if (result.ok) return 'done';
  return UNAVAILABLE_FIX_REASONS.has(result.reason) ? 'unavailable' : 'error';
}

export const crashDialogStore = new CrashDialogStore();

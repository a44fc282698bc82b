import type { SuccessResult } from './success-result.ts';

/** A crash report that a game has just written, without what identifies the user. */
export interface CrashReport {
  instanceId: string;
  instanceName: string;
  filename: string;
  fullPath: string;
  /** Milliseconds since 1970. */
  detectedAt: number;
  content: string;
}

export type CrashFindingId =
  | 'forge_early_display'
  | 'insufficient_memory'
  | 'page_file_disabled'
  | 'gpu_driver_amd'
  | 'gpu_driver_nvidia'
  | 'gpu_driver_intel_legacy'
  | 'gpu_driver_intel_modern'
  | 'out_of_memory'
  | 'gpu_driver_generic';

/** A recognised reason of a crash. */
export interface CrashFinding {
  id: CrashFindingId;
  /** `gpu`: the graphics device's name. */
  params?: { gpu?: string };
  actions: CrashAction[];
}

export type CrashFixId = 'disable_early_window' | 'use_dedicated_gpu';

export type CrashLinkId =
  'forge_display_errors' | 'amd_drivers' | 'nvidia_drivers' | 'intel_drivers' | 'update_drivers';

export type CrashAction = { kind: 'fix'; id: CrashFixId } | { kind: 'link'; id: CrashLinkId };

export type CrashFixResult =
  | { ok: true; /** False when nothing had to be. */ changed: boolean }
  | {
      ok: false;
      reason:
        'unknown-fix' | 'instance-not-found' | 'write-failed' | 'read-failed' | 'not-applicable';
    };

export type ShareLogError = 'rate_limited' | 'offline' | 'too_large' | 'not_found' | 'unknown';

/** `url` is the address of a page that shows the shared text, `raw` that of the text alone. */
export type ShareLogResult = SuccessResult<
  { id: string; url: string; raw: string; insights?: LogInsights },
  { error: ShareLogError }
>;

/** The paste service's analysis of a log. Only the fields that pages read are listed here. */
export interface LogInsights {
  analysis?: {
    problems?: {
      message: string;
      /** How often it occurred. */
      counter?: number;
      solutions?: { message: string }[];
    }[];
  };
}

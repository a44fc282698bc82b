import type { DownloadFailureReport } from './downloads.ts';
import type { SuccessResult } from './success-result.ts';

export type ThirdPartyJavaProvider = 'temurin' | 'zulu';

export type JavaProvider = 'mojang' | ThirdPartyJavaProvider;

/** Where a runtime should come from; "auto" leaves the choice to the launcher. */
export type JavaSource = 'auto' | JavaProvider;

/** One runtime as Mojang's list of runtimes describes it. */
export interface JavaRuntimeInfo {
  /** Where the list of the runtime's files can be downloaded. */
  manifest: { sha1: string; size: number; url: string };
  version: { name: string; released: string };
}

export type JavaInstallResult = SuccessResult<
  unknown,
  {
    /** True if all failed files are programs (.exe, .dll): antivirus software may block these. */
    antivirusSuspected?: boolean;
    /** Present if a download failed, be it a file or the list of files. */
    failure?: DownloadFailureReport;
  }
>;

/** "instance_running": a game that is running or starting may still need the runtime. */
export type JavaDeleteResult = SuccessResult<unknown, { errorCode?: 'instance_running' }>;

/** Paths are relative to the runtime's folder. */
export interface JavaVerifyResult {
  valid: boolean;
  missing: string[];
  mismatched: string[];
  extra: string[];
  /** "cancelled" when the runtime was deleted during the check. */
  error?: string;
}

/** In this and the next two types, `instanceId` is the runtime's component name. */
export interface JavaDownloadProgress {
  instanceId: string;
  phase: 'installing_java';
  currentFile: string;
  /** Files done. */
  current: number;
  /** Number of files. */
  total: number;
  /** Bytes per second. */
  speed: number;
  /** 0 to 100. */
  percentage: number;
  bytesDownloaded: number;
  bytesTotal: number;
}

export interface JavaDownloadComplete {
  instanceId: string;
}

export interface JavaDownloadError {
  instanceId: string;
  error: string;
  antivirusSuspected?: boolean;
  failure?: DownloadFailureReport;
}

import type { InstallJobProgress, InstallPhase } from '../../../bridge/records/installation.ts';

/** What a step of an installation reports. */
export type PhaseProgress = Omit<
  InstallJobProgress,
  'overallPercentage' | 'phasePercentage' | 'queuePosition'
> & {
  /** Within the phase, 0 to 100. */
  percentage: number;
};

export type ReportProgress = (progress: PhaseProgress) => void;

/** `currentFile` is for the player: the name of a file, or what is being done. */
export function phaseProgress(
  phase: InstallPhase,
  currentFile: string,
  overrides: Partial<PhaseProgress> = {},
): PhaseProgress {
  return {
    phase,
    currentFile,
    percentage: 0,
    filesCompleted: 0,
    filesTotal: 0,
    bytesDownloaded: 0,
    bytesTotal: 0,
    speed: 0,
    ...overrides,
  };
}

const SPEED_WINDOW_MS = 200;

/** Follows the download of a single file. A total of 0 means that it is unknown. */
export function byteProgressReporter(
  report: ReportProgress,
  phase: InstallPhase,
  currentFile: string,
  now: () => number = () => performance.now(),
): (bytes: number, totalBytes: number) => void {
  let sample = { bytes: 0, at: now() };
  let speed = 0;
  return (bytes, bytesTotal) => {
    // Another attempt began.
    if (bytes < sample.bytes) sample = { ...sample, bytes };
    const passed = now() - sample.at;
    if (passed >= SPEED_WINDOW_MS) {
      speed = ((bytes - sample.bytes) / passed) * 1000;
      sample = { bytes, at: now() };
    }
    const percentage = bytesTotal > 0 ? Math.min(100, (bytes / bytesTotal) * 100) : 50;
    const figures = { percentage, filesTotal: 1, speed, bytesDownloaded: bytes, bytesTotal };
    report(phaseProgress(phase, currentFile, figures));
  };
}

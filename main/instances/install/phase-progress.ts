import type { InstallJobProgress, InstallPhase } from '../../../bridge/records/installation.ts';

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

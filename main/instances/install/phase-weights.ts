import type { InstallPhase } from '../../../bridge/records/installation.ts';

/** `import`: a modpack from a file, which need not be downloaded. `content`: single files. */
export type WeightProfile = 'modpack' | 'import' | 'vanilla' | 'content';

/** Where in the whole a phase starts, and how much of it the phase covers. */
type Weight = readonly [start: number, weight: number];

/** The phases after the download of a modpack's files. */
const GAME_FILES: Partial<Record<InstallPhase, Weight>> = {
  copying_overrides: [48, 1],
  building_manifest: [49, 2],
  installing_java: [51, 5],
  downloading_client: [56, 4],
  downloading_libraries: [60, 13],
  downloading_assets: [73, 12],
  extracting_natives: [85, 5],
  running_processors: [90, 10],
  complete: [100, 0],
};

const PHASE_WEIGHTS: Record<WeightProfile, Partial<Record<InstallPhase, Weight>>> = {
  modpack: {
    preparing: [0, 2],
    downloading_modpack: [2, 13],
    extracting_modpack: [15, 3],
    downloading_installer: [18, 4],
    processing_installer: [22, 2],
    collecting_files: [24, 2],
    downloading_mods: [26, 22],
    ...GAME_FILES,
  },
  import: {
    preparing: [0, 2],
    downloading_modpack: [2, 0],
    extracting_modpack: [2, 8],
    downloading_installer: [10, 4],
    processing_installer: [14, 2],
    collecting_files: [16, 2],
    downloading_mods: [18, 30],
    ...GAME_FILES,
  },
  vanilla: {
    preparing: [0, 5],
    collecting_files: [5, 5],
    installing_java: [10, 15],
    downloading_client: [25, 10],
    downloading_libraries: [35, 20],
    downloading_assets: [55, 35],
    extracting_natives: [90, 10],
    complete: [100, 0],
  },
  content: { downloading_mods: [0, 100], complete: [100, 0] },
};

/** Returns the progress of a whole installation, 0 to 100. `percentage` is that of the phase. */
export function overallPercentage(
  profile: WeightProfile,
  phase: InstallPhase,
  percentage: number,
): number {
  const [start, weight] = PHASE_WEIGHTS[profile][phase] ?? [0, 0];
  return Math.min(100, start + (percentage / 100) * weight);
}

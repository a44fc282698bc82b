import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { findHsErrLog, type HsErrInfo } from './hs-err-log.ts';

/** All that the crash rules judge by. */
export interface CrashContext {
  /** The game's output. If it is long, only its beginning and its end. */
  logLines: string[];
  hsErr: HsErrInfo | undefined;
  gpu: GraphicsFacts;
  /** The graphics device's name, as the game printed it. */
  glRenderer: string | undefined;
  canEnableDedicatedGpu: boolean;
}

export interface GraphicsFacts {
  devices: { vendor: string; name: string }[];
  hasDedicated: boolean;
}

/** What the analysis asks about the machine's graphics cards. */
export interface GraphicsCards {
  getGpuInfo(): Promise<GraphicsFacts>;
  /** `target` is set if Linux can run the game on a second graphics card. */
  getGpuOffload(): Promise<{ target?: unknown }>;
  canEnableDedicatedGpu(instance: InstanceRecord, hasOffloadTarget: boolean): boolean;
}

/** Gathers what is known about a crashed run. `launchedAt` is in milliseconds since the epoch. */
export async function buildCrashContext(
  instance: InstanceRecord,
  logLines: string[],
  launchedAt: number,
  cards: GraphicsCards,
): Promise<CrashContext> {
  const [hsErr, info, offload] = await Promise.all([
    findHsErrLog(instance.directory, launchedAt),
    // If the cards are unknown, the rules that don't need them still work.
    cards.getGpuInfo().catch(() => undefined),
    cards.getGpuOffload().catch(() => undefined),
  ]);
  const hasOffloadTarget = Boolean(offload?.target);
  return {
    logLines,
    hsErr,
    gpu: {
      devices: info?.devices ?? [],
      hasDedicated: Boolean(info?.hasDedicated) || hasOffloadTarget,
    },
    glRenderer: extractGlRenderer(logLines),
    canEnableDedicatedGpu: cards.canEnableDedicatedGpu(instance, hasOffloadTarget),
  };
}

/** The game names the graphics device in its first lines. Later matches are something else. */
const RENDERER_LINES = 1000;

export function extractGlRenderer(lines: string[]): string | undefined {
  for (const line of lines.slice(0, RENDERER_LINES)) {
    const name = rendererIn(line);
    if (name) return name;
  }
  return undefined;
}

function rendererIn(line: string): string | undefined {
  const info = textAfter(line, 'GL info: ');
  if (info === undefined) return undefined;
  const quoted = textAfter(info, "Renderer: '");
  return quoted === undefined ? textBefore(info, ' GL version') : textBefore(quoted, "'");
}

function textAfter(text: string, mark: string): string | undefined {
  const at = text.indexOf(mark);
  return at === -1 ? undefined : text.slice(at + mark.length);
}

function textBefore(text: string, mark: string): string | undefined {
  const at = text.indexOf(mark);
  return at === -1 ? undefined : text.slice(0, at).trim();
}

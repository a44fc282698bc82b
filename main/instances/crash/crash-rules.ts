import type {
  CrashAction,
  CrashFinding,
  CrashFindingId,
  CrashLinkId,
} from '../../../bridge/records/crash.ts';
import type { CrashContext } from './crash-context.ts';
import { hasEarlyDisplayFailure } from './early-display.ts';

interface CrashRule {
  id: CrashFindingId;
  /** Higher ones are tried, and reported, first. */
  priority: number;
  /** The rule is skipped if one of these has matched. */
  conflictsWith?: CrashFindingId[];
  matches: (context: CrashContext) => boolean;
  params?: (context: CrashContext) => CrashFinding['params'];
  actions?: (context: CrashContext) => CrashAction[];
}

/**
 * Crashes in the graphics drivers of Windows, recognised by the driver's module for OpenGL or
 * Vulkan. NVIDIA has one module for both. Intel's for OpenGL are named after the generation of the
 * graphics, as in "ig9icd64.dll".
 */
const DRIVER_RULES: CrashRule[] = [
  {
    id: 'gpu_driver_amd',
    priority: 50,
    matches: diedIn(/atio6axx\.dll|amdvlk64\.dll/i),
    actions: (context) => [link('amd_drivers'), ...dedicatedGpuOffer(context)],
  },
  {
    id: 'gpu_driver_nvidia',
    priority: 50,
    matches: diedIn(/nvoglv64\.dll/i),
    actions: () => [link('nvidia_drivers')],
  },
  {
    id: 'gpu_driver_intel_legacy',
    priority: 50,
    matches: diedIn(/ig[47]5?icd64\.dll/i),
    actions: (context) => [link('intel_drivers'), ...dedicatedGpuOffer(context)],
  },
  {
    id: 'gpu_driver_intel_modern',
    priority: 50,
    conflictsWith: ['gpu_driver_intel_legacy'],
    matches: diedIn(/ig\w+icd64\.dll|igvk64\.dll/i),
    actions: (context) => [link('intel_drivers'), ...dedicatedGpuOffer(context)],
  },
];

/** What the game's window library prints on Windows, and only there, without a real driver. */
const DRIVER_IS_MISSING =
  /WGL: The driver does not appear to support OpenGL|Pixel format not accelerated/;

/** What Java prints when the whole computer is short of memory, not only the game. */
const MACHINE_IS_FULL =
  /unable to create (?:new )?native thread|Could not reserve enough space for|Forced to lower max Java heap size|Failed to allocate initial Java heap/;

/** This also means that the computer is short of memory, unless `HEAP_IS_FULL` is printed too. */
const ALLOCATION_FAILED =
  /OutOfMemoryError: Failed to (?:allocate|resize buffer from \d+ bytes to \d)|(?:MemoryUtil\.nmem\w*Checked|Unsafe\.allocateMemory)\(/;

const HEAP_IS_FULL = /OutOfMemoryError: (?:Java heap space|GC overhead limit exceeded)/;

/** Errors that may go away if the game is allowed a larger share of the computer's memory. */
const SHARE_IS_FULL =
  /java\.lang\.OutOfMemoryError(?!: (?:Out of stack space|Failed to resize buffer from \d+ bytes to -))/;

const CRASH_RULES: CrashRule[] = [
  {
    id: 'forge_early_display',
    priority: 100,
    matches: ({ logLines }) => hasEarlyDisplayFailure(logLines),
    actions: () => [{ kind: 'fix', id: 'disable_early_window' }, link('forge_display_errors')],
  },
  {
    id: 'insufficient_memory',
    priority: 60,
    matches: ({ hsErr, logLines }) =>
      hsErr?.insufficientMemory ||
      isPrinted(MACHINE_IS_FULL, logLines) ||
      (isPrinted(ALLOCATION_FAILED, logLines) && !isPrinted(HEAP_IS_FULL, logLines)),
  },
  {
    id: 'page_file_disabled',
    priority: 55,
    matches: ({ hsErr }) => Boolean(hsErr?.insufficientMemory && hsErr.pageFileDisabled),
  },
  ...DRIVER_RULES,
  {
    id: 'gpu_driver_generic',
    priority: 10,
    conflictsWith: DRIVER_RULES.map(({ id }) => id),
    matches: (context) =>
      diedIn(/glfw\.dll/i)(context) || isPrinted(DRIVER_IS_MISSING, context.logLines),
    params: (context) => {
      const gpu = gpuName(context);
      return gpu ? { gpu } : undefined;
    },
    actions: (context) => [link(driverLink(context)), ...dedicatedGpuOffer(context)],
  },
  {
    id: 'out_of_memory',
    priority: 40,
    // More memory for the game is bad advice if the computer itself is short of it.
    conflictsWith: ['insufficient_memory'],
    matches: ({ logLines }) => isPrinted(SHARE_IS_FULL, logLines),
  },
];

/** Returns all recognised reasons for the crash, the most telling first. */
export function evaluateCrashRules(context: CrashContext): CrashFinding[] {
  const findings: CrashFinding[] = [];
  const isFound = (id: CrashFindingId): boolean => findings.some((finding) => finding.id === id);
  for (const rule of CRASH_RULES.toSorted((a, b) => b.priority - a.priority)) {
    if (rule.conflictsWith?.some(isFound) || !rule.matches(context)) continue;
    const params = rule.params?.(context);
    findings.push({
      id: rule.id,
      ...(params && { params }),
      actions: rule.actions?.(context) ?? [],
    });
  }
  return findings;
}

function isPrinted(sign: RegExp, lines: string[]): boolean {
  return lines.some((line) => sign.test(line));
}

function diedIn(module: RegExp): CrashRule['matches'] {
  return ({ hsErr }) => module.test(hsErr?.problematicFrame ?? '');
}

function link(id: CrashLinkId): CrashAction {
  return { kind: 'link', id };
}

function dedicatedGpuOffer({ gpu, canEnableDedicatedGpu }: CrashContext): CrashAction[] {
  const isPossible = gpu.hasDedicated && canEnableDedicatedGpu;
  return isPossible ? [{ kind: 'fix', id: 'use_dedicated_gpu' }] : [];
}

function gpuName({ glRenderer, gpu }: CrashContext): string | undefined {
  const name = glRenderer ?? gpu.devices[0]?.name;
  // Browsers may name ANGLE, the library with which they draw, in place of the card.
  return name?.startsWith('ANGLE') ? undefined : name;
}

function driverLink(context: CrashContext): CrashLinkId {
  const name = gpuName(context)?.toLowerCase() ?? '';
  const isNamed = (...words: string[]): boolean => words.some((word) => name.includes(word));
  if (isNamed('nvidia', 'geforce')) return 'nvidia_drivers';
  if (isNamed('amd', 'radeon', 'ati ')) return 'amd_drivers';
  if (isNamed('intel')) return 'intel_drivers';
  switch (context.gpu.devices[0]?.vendor) {
    case 'nvidia':
      return 'nvidia_drivers';
    case 'amd':
      return 'amd_drivers';
    case 'intel':
      return 'intel_drivers';
    default:
      return 'update_drivers';
  }
}

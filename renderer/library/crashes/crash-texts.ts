/*
 * Turns the ids that crash analysis and log sharing deliver into text for the user. Each table
 * maps every id of its type to message functions, and the exported functions pick an entry and
 * call it. Messages are therefore looked up when a text is asked for, not when the module loads. A
 * new id in one of the union types doesn't compile until its table has an entry.
 */
import type {
  CrashFinding,
  CrashFindingId,
  CrashFixId,
  CrashLinkId,
  ShareLogError,
} from '../../../bridge/records/crash.ts';
import { m, type Message } from '../../messages/messages.ts';

/**
 * The body given for `gpu_driver_generic` is the wording without a name; crashReasonBody replaces
 * it when the name of the graphics card is known.
 */
const REASONS: Record<CrashFindingId, { title: Message; body: Message }> = {
  forge_early_display: {
    title: m.crash_reason_forge_early_display_title,
    body: m.crash_reason_forge_early_display_body,
  },
  gpu_driver_amd: {
    title: m.crash_reason_gpu_driver_amd_title,
    body: m.crash_reason_gpu_driver_amd_body,
  },
  gpu_driver_nvidia: {
    title: m.crash_reason_gpu_driver_nvidia_title,
    body: m.crash_reason_gpu_driver_nvidia_body,
  },
  gpu_driver_intel_legacy: {
    title: m.crash_reason_gpu_driver_intel_legacy_title,
    body: m.crash_reason_gpu_driver_intel_legacy_body,
  },
  gpu_driver_intel_modern: {
    title: m.crash_reason_gpu_driver_intel_modern_title,
    body: m.crash_reason_gpu_driver_intel_modern_body,
  },
  gpu_driver_generic: {
    title: m.crash_reason_gpu_driver_generic_title,
    body: m.crash_reason_gpu_driver_generic_body_unknown,
  },
  insufficient_memory: {
    title: m.crash_reason_insufficient_memory_title,
    body: m.crash_reason_insufficient_memory_body,
  },
  page_file_disabled: {
    title: m.crash_reason_page_file_disabled_title,
    body: m.crash_reason_page_file_disabled_body,
  },
  out_of_memory: {
    title: m.crash_reason_out_of_memory_title,
    body: m.crash_reason_out_of_memory_body,
  },
};

const FIX_LABELS: Record<CrashFixId, Message> = {
  disable_early_window: m.crash_fix_disable_early_window,
  use_dedicated_gpu: m.crash_fix_use_dedicated_gpu,
};

const LINKS: Record<CrashLinkId, { url: string; label: Message }> = {
  forge_display_errors: {
    url: 'https://neoforged.net/meta/displayerrors/',
    label: m.crash_link_learn_more,
  },
  amd_drivers: { url: 'https://www.amd.com/en/support', label: m.crash_link_drivers },
  nvidia_drivers: {
    url: 'https://www.nvidia.com/Download/index.aspx',
    label: m.crash_link_drivers,
  },
  intel_drivers: {
    url: 'https://www.intel.com/content/www/us/en/download-center/home.html',
    label: m.crash_link_drivers,
  },
  update_drivers: { url: 'https://aka.ms/mcdriver', label: m.crash_link_drivers },
};

const SHARE_ERRORS: Record<ShareLogError, Message> = {
  rate_limited: m.crash_modal_share_error_ratelimited,
  offline: m.crash_modal_share_error_offline,
  too_large: m.crash_modal_share_error_toolarge,
  not_found: m.crash_modal_share_error_notfound,
  unknown: m.crash_modal_share_error_generic,
};

export function crashReasonTitle({ id }: CrashFinding): string {
  // The type promises an entry, but findings are data from the bridge: an id without one is shown
  // as it is, and its body is left empty.
  return REASONS[id]?.title() ?? id;
}

export function crashReasonBody({ id, params }: CrashFinding): string {
  // This message alone takes a parameter, so it can't be called through the table. A missing or
  // empty `gpu` falls through to the wording for an unknown card.
  if (id === 'gpu_driver_generic' && params?.gpu) {
    return m.crash_reason_gpu_driver_generic_body({ gpu: params.gpu });
  }
  return REASONS[id]?.body() ?? '';
}

/**
 * The id must be a key of the table; unlike for findings, there is no fallback.
 */
export function crashFixLabel(id: CrashFixId): string {
  return FIX_LABELS[id]();
}

export function crashLink(id: CrashLinkId): { url: string; label: string } {
  const { url, label } = LINKS[id];
  return { url, label: label() };
}

/**
 * Gives a text in any case: null is treated as "unknown", and a code that the table lacks ends at
 * the same generic message.
 */
export function shareErrorText(error: ShareLogError | null): string {
  return (SHARE_ERRORS[error ?? 'unknown'] ?? m.crash_modal_share_error_generic)();
}

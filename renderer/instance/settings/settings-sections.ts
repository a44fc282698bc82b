/*
 * Lists the sections of an instance's settings, each with an id, texts and an icon, and derives
 * the type of a section from that list. The names and descriptions are message functions that
 * aren't called here, so whoever shows a section calls them and gets the text at that moment.
 */
import Coffee from '@lucide/svelte/icons/coffee';
import History from '@lucide/svelte/icons/history';
import Keyboard from '@lucide/svelte/icons/keyboard';
import LayoutGrid from '@lucide/svelte/icons/layout-grid';
import Monitor from '@lucide/svelte/icons/monitor';
import Package from '@lucide/svelte/icons/package';
import Terminal from '@lucide/svelte/icons/terminal';
import type { DialogSection } from '../../base/controls/dialog-section.ts';
import { m } from '../../messages/messages.ts';

/**
 * `as const` keeps each id as a literal type, and `satisfies` checks the entries against
 * `DialogSection` without widening them to it.
 */
export const INSTANCE_SETTINGS_SECTIONS = [
  {
    id: 'general',
    name: m.settings_instance_general,
    description: m.settings_instance_general_desc,
    icon: LayoutGrid,
  },
  {
    id: 'installation',
    name: m.settings_instance_installation,
    description: m.settings_instance_installation_desc,
    icon: Package,
  },
  {
    id: 'window',
    name: m.settings_section_window,
    description: m.settings_section_window_desc,
    icon: Monitor,
  },
  {
    id: 'controls',
    name: m.settings_instance_controls,
    description: m.settings_instance_controls_desc,
    icon: Keyboard,
  },
  {
    id: 'java',
    name: m.settings_instance_java,
    description: m.settings_instance_java_desc,
    icon: Coffee,
  },
  {
    id: 'hooks',
    name: m.settings_section_hooks,
    description: m.settings_section_hooks_desc,
    icon: Terminal,
  },
  {
    id: 'legacy',
    name: m.settings_section_legacy,
    description: m.settings_section_legacy_desc,
    icon: History,
  },
] as const satisfies readonly DialogSection[];

/**
 * A union of the entries above, so an added entry belongs to it without a change here.
 */
export type InstanceSettingsSection = (typeof INSTANCE_SETTINGS_SECTIONS)[number];

/** Each opens another dialog above the settings. */
export type InstanceSettingsQuestion = 'icon' | 'version' | 'repair' | 'delete' | 'unlink';

/*
 * Describes the pages of the settings dialog as one constant list, each entry with an id, two
 * texts and an icon. The texts are stored as uncalled `m` functions, so they are looked up when
 * the dialog calls them and not when this module loads. `as const` keeps each id as a literal
 * type, while `satisfies` checks the entries against `DialogSection` without widening them to it.
 */
import Bell from '@lucide/svelte/icons/bell';
import Coffee from '@lucide/svelte/icons/coffee';
import HardDrive from '@lucide/svelte/icons/hard-drive';
import Info from '@lucide/svelte/icons/info';
import Palette from '@lucide/svelte/icons/palette';
import Settings from '@lucide/svelte/icons/settings';
import Shield from '@lucide/svelte/icons/shield';
import SlidersVertical from '@lucide/svelte/icons/sliders-vertical';
import Users from '@lucide/svelte/icons/users';
import type { DialogSection } from '../base/controls/dialog-section.ts';
import { m } from '../messages/messages.ts';

/** The pages of the launcher's settings, in the order in which the dialog lists them. */
export const SETTINGS_SECTIONS = [
  {
    id: 'general',
    name: m.settings_section_general,
    description: m.settings_section_general_desc,
    icon: Settings,
  },
  {
    id: 'appearance',
    name: m.settings_section_appearance,
    description: m.settings_section_appearance_desc,
    icon: Palette,
  },
  {
    id: 'friends',
    name: m.settings_section_friends,
    description: m.settings_section_friends_desc,
    icon: Users,
  },
  {
    id: 'java',
    name: m.settings_section_java,
    description: m.settings_section_java_desc,
    icon: Coffee,
  },
  {
    id: 'storage',
    name: m.settings_section_storage,
    description: m.settings_section_storage_desc,
    icon: HardDrive,
  },
  {
    id: 'defaults',
    name: m.settings_section_defaults,
    description: m.settings_section_defaults_desc,
    icon: SlidersVertical,
  },
  {
    id: 'privacy',
    name: m.settings_section_privacy,
    description: m.settings_section_privacy_desc,
    icon: Shield,
  },
  {
    id: 'notifications',
    name: m.settings_section_notifications,
    description: m.settings_section_notifications_desc,
    icon: Bell,
  },
  {
    id: 'about',
    name: m.settings_section_about,
    description: m.settings_section_about_desc,
    icon: Info,
  },
] as const satisfies readonly DialogSection[];

/**
 * Taken from the list itself, so a page added there extends this union without a second edit. Its
 * `id` is 'general' | 'appearance' and so on, not any string.
 */
export type SettingsSection = (typeof SETTINGS_SECTIONS)[number];

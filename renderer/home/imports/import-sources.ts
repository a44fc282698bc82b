/*
 * Holds what differs between the launchers the import dialog can read from: message functions, an
 * icon and a few flags, looked up by source id. `LauncherImport` takes its error headings from the
 * chosen entry and lets `mergeFlow` decide whether shared folders need a step of their own. The
 * table covers every source id, while a shorter list names those on offer. A preset id needs only
 * the table, so it can open a source that isn't in that list.
 */
import type { ImportSourceId } from '../../../bridge/records/launcher-import.ts';
import {
  APP_LOGO_SVG,
  CURSEFORGE_MARK_SVG,
  MODRINTH_MARK_SVG,
  OFFICIAL_LAUNCHER_MARK_SVG,
  PRISM_MARK_SVG,
} from '../../base/icons/brand-marks.ts';
import { m } from '../../messages/messages.ts';

/** The texts and the icon of a launcher from which the player can import. */
export interface ImportSourceDescriptor {
  name: () => string;
  /** SVG markup. */
  icon: string;
  beta?: boolean;
  /** Whether profiles can share a game folder. If some do, the player chooses which to import. */
  mergeFlow?: boolean;
  /**
   * Also the title of the directory dialog in which the player picks the launcher's folder by
   * hand.
   */
  title: () => string;
  subtitle: () => string;
  loading: () => string;
  /**
   * Heading of the error step when the folder was read without an error but held no items.
   */
  empty: () => string;
  /**
   * Heading of the error step when the request for the default folder yields nothing or fails. The
   * source stays chosen, so `pickFolder` still works from there.
   */
  noDefault: () => string;
  error: () => string;
  heading: () => string;
  note: () => string;
  /**
   * Heading when the run itself finished but reported at least one failure. If it throws instead,
   * `error` is used.
   */
  someFailed: () => string;
}

/**
 * The `Record` type makes the compiler demand an entry for each id. Messages are passed uncalled,
 * so a text is made when it is needed, not when this module loads.
 */
export const IMPORT_SOURCE_DESCRIPTORS: Readonly<Record<ImportSourceId, ImportSourceDescriptor>> = {
  official: {
    name: m.library_import_menu_launcher,
    icon: OFFICIAL_LAUNCHER_MARK_SVG,
    mergeFlow: true,
    title: m.import_official_title,
    subtitle: m.import_official_subtitle,
    loading: m.import_official_loading,
    empty: m.import_official_empty,
    noDefault: m.import_official_no_default,
    error: m.import_official_error,
    heading: m.import_official_profiles_heading,
    note: m.import_official_custom_dir_note,
    someFailed: m.import_official_some_failed,
  },
  curseforge: {
    name: m.library_import_menu_curseforge,
    icon: CURSEFORGE_MARK_SVG,
    title: m.import_curseforge_title,
    subtitle: m.import_curseforge_subtitle,
    loading: m.import_curseforge_loading,
    empty: m.import_curseforge_empty,
    noDefault: m.import_curseforge_no_default,
    error: m.import_curseforge_error,
    heading: m.import_curseforge_instances_heading,
    note: m.import_common_note,
    someFailed: m.import_curseforge_some_failed,
  },
  modrinth: {
    name: m.import_launcher_modrinth_name,
    icon: MODRINTH_MARK_SVG,
    title: m.import_modrinth_title,
    subtitle: m.import_modrinth_subtitle,
    loading: m.import_modrinth_loading,
    empty: m.import_modrinth_empty,
    noDefault: m.import_modrinth_no_default,
    error: m.import_modrinth_error,
    heading: m.import_modrinth_profiles_heading,
    note: m.import_common_note,
    someFailed: m.import_modrinth_some_failed,
  },
  prism: {
    name: m.import_launcher_prism_name,
    icon: PRISM_MARK_SVG,
    beta: true,
    title: m.import_prism_title,
    subtitle: m.import_prism_subtitle,
    loading: m.import_prism_loading,
    empty: m.import_prism_empty,
    noDefault: m.import_prism_no_default,
    error: m.import_prism_error,
    heading: m.import_prism_instances_heading,
    note: m.import_common_note,
    someFailed: m.import_prism_some_failed,
  },
  tarnwick3: {
    name: m.import_tarnwick3_name,
    icon: APP_LOGO_SVG,
    mergeFlow: true,
    title: m.import_tarnwick3_title,
    subtitle: m.import_tarnwick3_subtitle,
    loading: m.import_tarnwick3_loading,
    empty: m.import_tarnwick3_empty,
    noDefault: m.import_tarnwick3_no_default,
    error: m.import_tarnwick3_error,
    heading: m.import_tarnwick3_profiles_heading,
    note: m.import_official_custom_dir_note,
    someFailed: m.import_tarnwick3_some_failed,
  },
};

/** "tarnwick3", this launcher's previous version, is only offered on the welcome screens. */
export const OFFERED_SOURCES: readonly ImportSourceId[] = [
  'official',
  'curseforge',
  'modrinth',
  'prism',
];

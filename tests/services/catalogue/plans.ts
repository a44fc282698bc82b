import type {
  ContentPlatform,
  ContentType,
  DependencyType,
  ReleaseType,
} from '../../../bridge/records/content.ts';
import type { BuiltInIcon } from '../../../renderer/base/icons/built-in-icons.ts';

/** What the catalogue says of a project. Its ids, dates, files and hashes follow from this. */
export interface ProjectPlan {
  slug: string;
  type: ContentType;
  name: string;
  summary: string;
  /** Search results name only the first. */
  authors: string[];
  icon?: BuiltInIcon;
  /** Slugs. */
  categories: string[];
  /** Number of gallery pictures. */
  pictures?: number;
  /** In Markdown. Without a description, the project gets a short text made from its summary. */
  description?: string;
  downloads: number;
  followers: number;
  /** The only platform that has the project. If left out, both platforms have it. */
  only?: ContentPlatform;
  /** CurseForge gives other programs no download URLs for this project's files. */
  isWithheld?: boolean;
  /** Newest first. */
  versions: VersionPlan[];
}

export interface VersionPlan {
  number: string;
  /** A day, such as "2024-01-08". */
  published: string;
  games: string[];
  /** As Modrinth names them. */
  loaders: string[];
  channel?: ReleaseType;
  /** In Markdown. */
  changelog?: string;
  /** Slugs of other projects. A slug that isn't in the catalogue stands for a deleted project. */
  needs?: Partial<Record<DependencyType, string[]>>;
  /** Withdrawn by its authors: Modrinth no longer lists the version, CurseForge still does. */
  isGone?: boolean;
  /** Only CurseForge has such files. */
  isServerPack?: boolean;
  /** Only modpacks have this. */
  pack?: PackPlan;
}

export interface PackPlan {
  /** Such as "fabric" and "0.15.3". */
  loader: [name: string, version: string];
  /** Slugs and version numbers of the projects in the modpack. */
  content: [slug: string, number: string][];
  /** Further files, by their path in the instance. */
  overrides: Record<string, string>;
}

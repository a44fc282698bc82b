import type {
  ContentPlatform,
  ContentType,
  DependencyType,
  ReleaseType,
} from '../../../bridge/records/content.ts';
import type { BuiltInIcon } from '../../../renderer/base/icons/built-in-icons.ts';

/** What the catalogue says of a project; ids, dates of the project, files and hashes follow from it. */
export interface ProjectPlan {
  slug: string;
  type: ContentType;
  name: string;
  summary: string;
  /** Lists show the first. */
  authors: string[];
  icon?: BuiltInIcon;
  /** Slugs. */
  categories: string[];
  /** Number of gallery pictures. */
  pictures?: number;
  /** In Markdown; a short text is made up where it is left out. */
  description?: string;
  downloads: number;
  followers: number;
  /** Where it is offered; both platforms when left out. */
  only?: ContentPlatform;
  /** CurseForge may not hand its files to other programs. */
  isWithheld?: boolean;
  /** Newest first. */
  versions: VersionPlan[];
}

export interface VersionPlan {
  number: string;
  /** A day. */
  published: string;
  games: string[];
  /** As Modrinth names them. */
  loaders: string[];
  channel?: ReleaseType;
  /** In Markdown. */
  changelog?: string;
  /** Slugs of other projects; one that the catalogue doesn't have was deleted since. */
  needs?: Partial<Record<DependencyType, string[]>>;
  /** Taken back: Modrinth forgets it, CurseForge still lists it. */
  isGone?: boolean;
  /** Of a modpack. */
  pack?: PackPlan;
}

export interface PackPlan {
  /** Such as "fabric" and "0.15.3". */
  loader: [name: string, version: string];
  /** Slug and number of the versions that it brings. */
  content: [slug: string, number: string][];
  /** Further files, by their path in the instance. */
  overrides: Record<string, string>;
}

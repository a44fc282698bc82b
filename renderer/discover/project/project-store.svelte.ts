import { compareVersionStrings } from '../../../bridge/version-compare.ts';
import {
  CONTENT_PLATFORMS,
  type ContentPlatform,
  type ContentType,
  type Project,
  type ProjectVersion,
} from '../../../bridge/records/content.ts';
import { normalizeProjectType } from '../content-items.ts';
import { getProject, getVersions } from '../platform-requests.ts';

export interface ProjectRequest {
  /** An id or a slug. */
  slug: string;
  /** The expected type, since Modrinth's answer doesn't tell data packs from mods. */
  type: ContentType;
  /** Without it both platforms are asked. */
  source?: ContentPlatform | undefined;
}

interface ProjectState {
  project: Project | null;
  isLoading: boolean;
  error: string | null;
  /** The newest first. */
  versions: readonly ProjectVersion[];
  areVersionsLoading: boolean;
  versionsError: string | null;
}

const NOTHING: ProjectState = {
  project: null,
  isLoading: false,
  error: null,
  versions: [],
  areVersionsLoading: false,
  versionsError: null,
};

/** The project on screen, for its page and for the panel beside it. */
class ProjectStore {
  #state = $state.raw(NOTHING);
  /** The last request. Answers to earlier ones are dropped. */
  #request: ProjectRequest | undefined;

  /** All game versions that the project supports, the newest first. */
  readonly gameVersions: readonly string[] = $derived(
    [...new Set(this.#state.versions.flatMap(({ gameVersions }) => gameVersions))].sort((a, b) =>
      compareVersionStrings(b, a),
    ),
  );

  readonly loaders: readonly string[] = $derived([
    ...new Set(this.#state.versions.flatMap(({ loaders }) => loaders)),
  ]);

  get project(): Project | null {
    return this.#state.project;
  }

  get isLoading(): boolean {
    return this.#state.isLoading;
  }

  /** Why loading the project failed. Null also when the project doesn't exist. */
  get error(): string | null {
    return this.#state.error;
  }

  get versions(): readonly ProjectVersion[] {
    return this.#state.versions;
  }

  get areVersionsLoading(): boolean {
    return this.#state.areVersionsLoading;
  }

  get versionsError(): string | null {
    return this.#state.versionsError;
  }

  async load(request: ProjectRequest): Promise<void> {
    this.#request = request;
    this.#state = { ...NOTHING, isLoading: true };
    let error: string | null = null;
    for (const source of request.source ? [request.source] : CONTENT_PLATFORMS) {
      const result = await getProject(request.slug, source);
      if (this.#request !== request) return;
      if (result.kind === 'ok') {
        const type = normalizeProjectType(result.value.type, request.type);
        const project = { ...result.value, type };
        this.#state = { ...NOTHING, project };
        await this.#loadVersions(request, project);
        return;
      }
      if (result.kind === 'error') error ??= result.message;
    }
    this.#state = { ...NOTHING, error };
  }

  /** Repeats what failed: loading the project, or only its versions. */
  async retry(): Promise<void> {
    const { project } = this.#state;
    if (!this.#request) return;
    if (!project) await this.load({ ...this.#request });
    else await this.#loadVersions(this.#request, project);
  }

  async #loadVersions(request: ProjectRequest, project: Project): Promise<void> {
    this.#state = { ...this.#state, areVersionsLoading: true, versionsError: null };
    const result = await getVersions(project);
    if (this.#request !== request) return;
    this.#state = {
      ...this.#state,
      areVersionsLoading: false,
      versions: result.kind === 'ok' ? result.value : [],
      versionsError: result.kind === 'error' ? result.message : null,
    };
  }
}

export const projectStore = new ProjectStore();

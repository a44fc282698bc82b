/*
 * Turns a server's request for a modpack into the installation of a new instance. It looks up the
 * version and the project on the platform, then picks the version's main file, and returns a
 * reason with a message if this yields nothing to download. Only after that does it allocate an
 * instance id and start the installation, which goes on after the answer has been returned.
 */
import { mainFileOf } from '../../../bridge/main-file.ts';
import type { ContentPlatform, Project, ProjectVersion } from '../../../bridge/records/content.ts';
import type {
  ServerModpackRequest,
  ServerModpackResult,
} from '../../../bridge/records/game-servers.ts';
import type { ModpackInstallRequest } from '../../../bridge/records/installation.ts';
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import type { PlatformClient } from '../platforms/platform-client.ts';
import { sortNewestFirst } from '../platforms/version-choice.ts';

const log = createLogger('ServerModpack');

export interface ServerModpackTools {
  platforms: Record<ContentPlatform, PlatformClient>;
  allocateInstanceId: (name: string) => string;
  /** Resolves when the installation has ended. `installServerModpack` doesn't wait for that. */
  installModpack: (request: ModpackInstallRequest) => Promise<unknown>;
}

/** Installs the modpack that a server asks its players to use, as a new instance. */
export async function installServerModpack(
  request: ServerModpackRequest,
  tools: ServerModpackTools,
): Promise<ServerModpackResult> {
  const { platform, projectId } = request;
  let project: Project | null;
  let version: ProjectVersion | undefined;
  try {
    const client = tools.platforms[platform];
    version = await findWantedVersion(request, client);
    // May be null without stopping the installation: the project only supplies the name and the
    // icon, and the request may have both.
    project = await client.findProject(projectId);
  } catch (error) {
    log.error(`Failed to resolve modpack ${projectId}:`, errorMessage(error));
    return { instanceId: null, reason: 'fetch-failed', message: errorMessage(error) };
  }
  // An empty name is passed over as well; the project's id is the last resort.
  const name = project?.name || request.name || projectId;
  if (!version) {
    const message = `No downloadable version found for ${name}`;
    return { instanceId: null, reason: 'version-unavailable', message };
  }
  const file = mainFileOf(version);
  if (!file?.url) {
    const message = `${name} cannot be downloaded automatically`;
    return { instanceId: null, reason: 'no-download', message };
  }
  // Allocated after the last refusal, so a request that is turned down uses up no id.
  const instanceId = tools.allocateInstanceId(name);
  const iconUrl = project?.iconUrl || request.iconUrl;
  // Not awaited, so a rejection must be caught here or it would go unhandled. The caller may
  // already have its answer by then, so the error is only logged.
  tools
    .installModpack({
      instanceId,
      downloadUrl: file.url,
      filename: file.filename || `${name}.mrpack`,
      projectId,
      versionId: version.id,
      source: platform,
      contentType: 'modpack',
      projectName: name,
      versionDatePublished: version.datePublished,
      ...(iconUrl && { iconUrl }),
    })
    .catch((error: unknown) =>
      log.error(`Server modpack install crashed for ${instanceId}:`, error),
    );
  return { instanceId, reason: null, message: null };
}

/** Returns the version that the server names, or the newest if it names none or a deleted one. */
async function findWantedVersion(
  { projectId, versionId }: ServerModpackRequest,
  client: PlatformClient,
): Promise<ProjectVersion | undefined> {
  if (versionId) {
    const pinned = await client.findVersion(versionId);
    // A version of another project counts as gone too. If projectId is "a" and the pinned version
    // belongs to "b", the newest version of "a" is used.
    if (pinned?.projectId === projectId) return pinned;
    log.warn(`Pinned version ${versionId} of ${projectId} is gone, using the latest`);
  }
  const versions = sortNewestFirst(await client.getVersions(projectId));
  // Modrinth may return versions of a project whose slug equals the id of a deleted one.
  return versions.find((version) => version.projectId === projectId);
}

import type { KeyObject } from 'node:crypto';
import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { parse } from 'semver';
import { hashFile } from '../../main/base/files/hash.ts';
import { listFilesRecursive } from '../../main/base/files/walk.ts';
import { writeZip } from '../../main/base/files/zip-write.ts';
import type { ReleaseManifest } from '../../main/core/updater/release-manifest.ts';
import {
  RELEASE_FOLDER,
  releaseFileName,
  signRelease,
  type Release,
} from '../../main/core/updater/release.ts';

/** Fails unless the version is three plain numbers: copies of "4.1" would never update themselves. */
export function assertReleaseVersion(version: string): void {
  const known = parse(version);
  if (known && version === `${known.major}.${known.minor}.${known.patch}`) return;
  throw new Error(
    `The version in package.json must be three numbers, such as "4.1.0". Copies of "${version}" might never update themselves.`,
  );
}

/**
 * Packs a program folder into one archive, and writes beside it what the updater asks for: the
 * description of the release for this system, and the manifest of its channel.
 */
export async function writeRelease(
  programFolder: string,
  version: string,
  target: string,
  signingKey: KeyObject | undefined,
): Promise<string> {
  const { platform, arch } = process;
  const archive = `tarnwick-${version}-${platform}-${arch}.zip`;
  mkdirSync(target, { recursive: true });
  const files = await listFilesRecursive(programFolder);
  await writeZip(
    files.map((file) => ({
      kind: 'file',
      src: path.join(programFolder, file),
      dest: `${RELEASE_FOLDER}/${file}`,
    })),
    path.join(target, archive),
  );
  const { sha512 } = await hashFile(path.join(target, archive), ['sha512']);
  const release: Release = { version, files: [{ url: archive, sha512 }] };
  const manifest: ReleaseManifest = { latest: version, releasedAt: new Date().toISOString() };
  const name = releaseFileName(platform, arch);
  const signature = signingKey && signRelease(name, release, signingKey);
  writeJson(path.join(target, name), { ...release, signature });
  writeJson(path.join(target, 'releases.json'), manifest);
  return archive;
}

function writeJson(file: string, value: object): void {
  writeFileSync(file, `${JSON.stringify(value, null, 2)}\n`);
}

/*
 * Checks the files behind an instance's manifest entries, repairs what it can and reports one
 * outcome for each entry. The work narrows a map from broken entries to their damage: mods that
 * updated themselves leave it first, then missing mods that another version replaced. What remains
 * is installed again if its version is known, and otherwise dropped from the manifest. The map is
 * keyed by the item objects of one loaded manifest, so the steps before the repairs must pass on
 * those same objects, not copies. Everything after the first check of the instance runs under two
 * locks.
 */
import { stat } from 'node:fs/promises';
import { isKeptAside } from '../../../bridge/kept-aside.ts';
import type { ContentItem, ContentManifest } from '../../../bridge/records/content.ts';
import type {
  ContentRepairDetail,
  ContentRepairReport,
  ProjectWithVersion,
} from '../../../bridge/records/content-changes.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { isSwitchedOff } from '../../../bridge/switched-off.ts';
import { errorMessage } from '../../base/errors.ts';
import { isWholeZip } from '../../base/files/zip-read.ts';
import { createLimiter } from '../../base/limiter.ts';
import { withArrivalsLock } from '../../core/instance-lock.ts';
import { getInstances } from '../../core/registry.ts';
import { instanceContentLoaders } from '../platforms/instance-loaders.ts';
import { lookUpProjects } from '../platforms/project-lookup.ts';
import { pickInstanceVersion } from '../platforms/version-choice.ts';
import { lookUpVersions } from '../platforms/version-lookup.ts';
import { isPresent, itemPath } from './content-folders.ts';
import {
  loadContentManifest,
  saveContentManifest,
  toContentDependencyRefs,
} from './content-manifest.ts';
import { isFromProject } from './content-selectors.ts';
import { isInstanceRunning, lockForContent, log, type ContentTools } from './content-tools.ts';
import { hasInstalledBytes, isPackLed, isPlayersWork } from './edited-content.ts';
import { newFoundItem } from './found-item.ts';
import { identifyFilesByHash } from './identify-files.ts';
import { DISTRIBUTION_RESTRICTED, installFile } from './install-file.ts';
import { FILES_AT_ONCE } from './read-unless-known.ts';
import { loadWithRenamedFiles } from './renamed-files.ts';
import { scanRawUnmanagedFiles } from './unmanaged-files.ts';

/**
 * A repaired entry's report gives this value as its reason. A file that can't be read also counts
 * as 'hash-mismatch'.
 */
type Damage = 'missing' | 'hash-mismatch';

interface BrokenItem {
  item: ContentItem;
  damage: Damage;
}

/**
 * Compares every recorded file with its hash and downloads again what is broken. Files that the
 * player has edited stay, except mods and the files of a linked modpack. A broken item loses its
 * entry if the manifest names no version to download.
 */
export async function verifyAndRepairContent(
  instanceId: string,
  tools: ContentTools,
): Promise<ContentRepairReport> {
  const instance = getInstances().getInstance(instanceId);
  // An empty list alone would report success, because nothing failed. The override tells a refused
  // check from a manifest without entries.
  if (!instance || isInstanceRunning(instance)) return { ...reportOf([]), success: false };
  const repair = async (): Promise<ContentRepairReport> => {
    const manifest = await loadWithRenamedFiles(instance);
    const damages = await findDamages(instance, manifest);
    // This must come before the healthy entries are collected, so that a mod that updated itself
    // is reported as healthy and isn't overwritten with its old version.
    for (const item of await takeOverUpdated(instance, manifest, damages, tools)) {
      damages.delete(item);
    }
    // Taken before the replaced mods leave `damages`. Afterwards they would pass this filter too,
    // and be reported both as healthy and as removed.
    const healthy = manifest.content.filter((item) => !damages.has(item));
    const replaced = await findReplaced(instance, manifest, damages, tools);
    for (const item of replaced) damages.delete(item);
    const broken = [...damages].map(([item, damage]) => ({ item, damage }));
    // Without both a version and a source there is nothing to look up, so such an entry is dropped
    // instead of being tried.
    const isKnown = ({ item }: BrokenItem): boolean => Boolean(item.versionId && item.source);
    const lost = broken.filter((each) => !isKnown(each)).map(({ item }) => item);
    // The elements are evaluated from top to bottom: the repairs end before any entry is dropped,
    // and the second `dropItems` loads what the first one saved.
    return reportOf([
      ...healthy.map((item) => ({ ...namesOf(item), status: 'healthy' as const })),
      ...(await repairItems(instance, broken.filter(isKnown), tools)),
      ...dropItems(instanceId, lost, 'no-source-info'),
      ...dropItems(instanceId, replaced, 'replaced'),
    ]);
  };
  // The manifest that selects the inner lock is read only once the arrivals lock is held. The
  // repair loads its own manifest later, under both locks.
  return withArrivalsLock(instanceId, () => {
    // If the manifest lists no world, the repair needn't wait for worlds that are being copied.
    const lock = lockForContent(loadContentManifest(instanceId).content);
    return lock(instanceId, repair);
  });
}

/**
 * Returns the broken entries only, in the order of the manifest. The keys are the manifest's own
 * item objects.
 */
async function findDamages(
  instance: InstanceRecord,
  manifest: ContentManifest,
): Promise<Map<ContentItem, Damage>> {
  const { content } = manifest;
  const limit = createLimiter(FILES_AT_ONCE);
  const damages = await Promise.all(
    content.map((item) => limit(() => findDamage(instance, item, manifest))),
  );
  // `damages[i]` belongs to `content[i]`, because `Promise.all` keeps the order whichever check
  // ends first. Sound files gave undefined and are left out.
  return new Map(content.flatMap((item, i) => (damages[i] ? [[item, damages[i]] as const] : [])));
}

/**
 * Reads each file instead of trusting the cache: after a power cut, a file may have its old length and
 * time, but zeros inside.
 */
async function findDamage(
  instance: InstanceRecord,
  item: ContentItem,
  manifest: ContentManifest,
): Promise<Damage | undefined> {
  // Comes first, so that an absent file is told apart from one that can't be read. Only missing
  // mods are later compared with possible replacements.
  if (!isPresent(instance, item)) return 'missing';
  try {
    // Whether the player edited the file matters only if its bytes differ from the installed ones,
    // so the second question is skipped for an intact file.
    const isSound =
      (await hasInstalledBytes(instance, item)) || (await isPlayersWork(instance, item, manifest));
    return isSound ? undefined : 'hash-mismatch';
  } catch (error) {
    // One unreadable file must not reject the `Promise.all` in `findDamages` and end the whole
    // check. It is treated as broken instead.
    log.warn(`Failed to hash ${item.filePath}:`, error);
    return 'hash-mismatch';
  }
}

/**
 * Finds mods that have updated themselves under their old file names, and lists their new versions in
 * the manifest. Returns those mods.
 */
async function takeOverUpdated(
  instance: InstanceRecord,
  manifest: ContentManifest,
  damages: ReadonlyMap<ContentItem, Damage>,
  tools: ContentTools,
): Promise<ContentItem[]> {
  // Mods led by a modpack are left out, so they stay in `damages` and get their recorded version
  // back. Missing files have no bytes to identify.
  const changed = manifest.content.filter(
    (item) =>
      item.contentType === 'mod' &&
      damages.get(item) === 'hash-mismatch' &&
      !isPackLed(item, manifest),
  );
  const paths = changed.map(({ filePath }) => filePath);
  const files = await identifyFilesByHash(instance, paths, tools);
  const identities = [...files.values()].flatMap(({ identified }) => identified ?? []);
  const versionOf = await lookUpVersions(identities, tools.platforms);
  const loaders = instanceContentLoaders(instance);
  const updated: ContentItem[] = [];
  for (const item of changed) {
    const hashes = files.get(item.filePath);
    const identity = hashes?.identified;
    // The file must be a different version of the same mod. An unidentified file, or one of
    // another project, stays broken and goes on to the repair.
    if (!identity || !isSameMod(item, identity) || identity.versionId === item.versionId) continue;
    const version = versionOf(identity);
    // With a list of one, the choice becomes a test: nothing is picked if this version doesn't
    // suit the instance's game version and loaders.
    if (!version || !pickInstanceVersion([version], instance.minecraftVersion, loaders)) continue;
    const file = itemPath(instance, item);
    // The file may have been damaged since the cache got its hashes.
    if (!(await isWholeZip(file))) continue;
    // The recorded size belongs to the old version, so the new entry takes it from the disk.
    const { size } = await stat(file);
    const found = newFoundItem({ ...item, size }, { hashes, identity, now: tools.now() });
    const { origin, installedAt } = item;
    const { gameVersions, releaseType } = version;
    const dependencies = toContentDependencyRefs(version.dependencies);
    // Changes the entry in place. A new object would not be found in the caller's `damages`, and
    // the updated mod would be downloaded again in its old version. `origin` and `installedAt`
    // come after `found`, so the old values win.
    Object.assign(item, found, { origin, installedAt, gameVersions, releaseType, dependencies });
    updated.push(item);
  }
  // Saved once for all updated mods, and before the later steps, since `dropItems` loads the
  // manifest anew.
  if (updated.length > 0) saveContentManifest(instance.id, manifest);
  return updated;
}

/**
 * Finds mods whose missing file was replaced by another version under a new name. They must not be
 * downloaded again: the game refuses to start with two versions of a mod.
 */
async function findReplaced(
  instance: InstanceRecord,
  manifest: ContentManifest,
  damages: ReadonlyMap<ContentItem, Damage>,
  tools: ContentTools,
): Promise<ContentItem[]> {
  // Serves both manifest entries and unlisted files. A mod that is switched off or kept aside
  // neither counts as a replacement nor is dropped as replaced.
  const isInUse = (file: Pick<ContentItem, 'contentType' | 'filePath'>): boolean =>
    file.contentType === 'mod' && !isSwitchedOff(file.filePath) && !isKeptAside(instance, file);
  const mods = manifest.content.filter(isInUse);
  const missing = mods.filter((item) => damages.get(item) === 'missing');
  // Spares the scan for unlisted files and their identification when no mod in use is missing.
  if (missing.length === 0) return [];
  const added = (await scanRawUnmanagedFiles(instance, manifest)).filter(isInUse);
  const paths = added.map(({ filePath }) => filePath);
  const files = await identifyFilesByHash(instance, paths, tools);
  // Candidates are listed mods that aren't missing and unlisted files that could be identified.
  // Missing entries are excluded, or one could count as its own replacement.
  const there = [
    ...mods.filter((item) => !missing.includes(item)),
    ...[...files.values()].flatMap(({ identified }) => identified ?? []),
  ];
  return missing.filter((item) => there.some((other) => isSameMod(item, other)));
}

type ModIdentity = Pick<ContentItem, 'source' | 'projectId' | 'name'>;

/**
 * Within one source the project decides. Across two platforms only the name can be compared,
 * ignoring case: "Foo Lib" on one matches "foo lib" on the other. A local mod never matches one
 * from a platform, as a name alone proves too little there.
 */
function isSameMod(a: ModIdentity, b: ModIdentity): boolean {
  if (a.source === b.source) return isFromProject(a, b);
  const isKnown = a.source !== 'local' && b.source !== 'local';
  return isKnown && a.name.toLowerCase() === b.name.toLowerCase();
}

/**
 * Looks up versions and projects for all items together, then installs one file after another. A
 * failure is recorded and the loop goes on. Failed items keep their manifest entry here, unlike
 * those passed to `dropItems`.
 */
async function repairItems(
  instance: InstanceRecord,
  broken: readonly BrokenItem[],
  tools: ContentTools,
): Promise<ContentRepairDetail[]> {
  const items = broken.map(({ item }) => item);
  const [versionOf, projectOf] = await Promise.all([
    lookUpVersions(items, tools.platforms),
    lookUpProjects(items, tools.platforms),
  ]);
  const details: ContentRepairDetail[] = [];
  for (const { item, damage } of broken) {
    const [version, project] = [versionOf(item), projectOf(item)];
    // Undefined means success, so an item whose version or project wasn't found needs a text of
    // its own to count as failed.
    const error =
      version && project
        ? await reinstall(instance, item, { version, project }, tools)
        : 'Not found on its platform';
    if (!error) {
      details.push({ ...namesOf(item), status: 'repaired', reason: damage });
      continue;
    }
    log.warn(`Failed to repair ${item.filePath}:`, error);
    // The report tells only this one error apart. Any other text, including that of a failed
    // lookup, becomes 'download-failed' and is kept just in the log.
    const isRestricted = error === DISTRIBUTION_RESTRICTED;
    const reason = isRestricted ? 'distribution-restricted' : 'download-failed';
    details.push({ ...namesOf(item), status: 'failed', reason });
  }
  return details;
}

/** Returns what went wrong, if anything. */
async function reinstall(
  instance: InstanceRecord,
  { contentType, origin, filePath }: ContentItem,
  found: ProjectWithVersion,
  tools: ContentTools,
): Promise<string | undefined> {
  const place = { contentType, origin, filePath };
  const wanted = { ...found, ...place, isRepair: true, staysDisabled: true };
  // Thrown errors become texts like returned ones, so that one bad download can't stop the loop in
  // `repairItems` and lose the report.
  try {
    const result = await installFile(instance, wanted, tools);
    return result.success ? undefined : result.error;
  } catch (error) {
    return errorMessage(error);
  }
}

/** Removes items from the manifest, but leaves their files alone. */
function dropItems(
  instanceId: string,
  items: readonly ContentItem[],
  reason: 'no-source-info' | 'replaced',
): ContentRepairDetail[] {
  if (items.length === 0) return [];
  // Matches by path, because the manifest loaded here may hold other objects than the items passed
  // in.
  const paths = new Set(items.map(({ filePath }) => filePath));
  const manifest = loadContentManifest(instanceId);
  manifest.content = manifest.content.filter(({ filePath }) => !paths.has(filePath));
  saveContentManifest(instanceId, manifest);
  return items.map((item) => ({ ...namesOf(item), status: 'removed', reason }));
}

/**
 * Only failed items spoil the success. Three healthy, one repaired and one removed give `verified`
 * 5 and `success` true.
 */
function reportOf(details: ContentRepairDetail[]): ContentRepairReport {
  const count = (wanted: ContentRepairDetail['status']): number =>
    details.filter(({ status }) => status === wanted).length;
  const failed = count('failed');
  return {
    success: failed === 0,
    verified: details.length,
    healthy: count('healthy'),
    repaired: count('repaired'),
    removed: count('removed'),
    failed,
    details,
  };
}

function namesOf({ filePath, name }: ContentItem): Pick<ContentItem, 'filePath' | 'name'> {
  return { filePath, name };
}

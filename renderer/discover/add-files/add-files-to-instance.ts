/*
 * Takes files from the user's disk to an instance: it settles on the instance, leaves out what
 * that can't use, copies folder by folder and sums everything up in one toast. Only then is the
 * instance's content refreshed, and the loaders found by that refresh decide whether a second
 * toast warns of mods for another loader. Failures end in toasts or in the console, so one folder
 * that fails doesn't hold up the others.
 */
import { api } from '../../base/api.ts';
import { namesForNotice } from '../../base/formats/texts.ts';
import { navigationStore } from '../../base/routing/navigation-store.svelte.ts';
import {
  LONG_TOAST_DURATION_MS,
  toastDone,
  toastFailure,
  toastStore,
} from '../../base/toasts/toast-store.svelte.ts';
import { instancesStore } from '../../library/instances/instances-store.svelte.ts';
import { folderFailureText } from '../../library/instances/open-instance-folder.ts';
import { m } from '../../messages/messages.ts';
import { contentMismatch, otherLoader } from '../compatibility.ts';
import { contentStore } from '../content-store.svelte.ts';
import { fileNameOf } from '../imports/file-import.svelte.ts';
import { tellMissingShaderMod } from '../install/tell-missing-shader-mod.ts';
import { leaveOutUnsupported } from '../leave-out-unsupported.ts';
import {
  addToInstanceStore,
  typeOfFile,
  type ImportFileRef,
} from './add-to-instance-store.svelte.ts';
import { importedText } from './imported-text.ts';

interface Options {
  forgeOnly?: boolean;
  /** Whether to use the current page's instance, if it has one, without asking. True by default. */
  preferActiveInstance?: boolean;
}

/** Copies files into an instance and tells the user the result. May ask for the instance first. */
export async function addFilesToInstance(
  dropped: readonly ImportFileRef[],
  options: Options = {},
): Promise<void> {
  // Null means that the user cancelled or that there is no instance, and nothing is copied.
  const instanceId = await chooseImportTarget(dropped, options);
  if (!instanceId) return;
  // Files left out here don't count in `total`, so they can't make the result look like a partial
  // failure.
  const files = leaveOutUnsupported(instanceId, dropped, typeOfFile);
  if (files.length === 0) return;
  let imported = 0;
  let hasFailures = false;
  let reason: string | undefined;
  const renamed: string[] = [];
  // One call for each folder, as `importFiles` takes a single target. Folders without files are
  // skipped.
  for (const subdir of ['mods', 'resourcepacks', 'shaderpacks'] as const) {
    const paths = files.filter((file) => file.subdir === subdir).map(({ path }) => path);
    if (paths.length === 0) continue;
    try {
      const answer = await api.instances.importFiles(instanceId, subdir, paths);
      imported += answer.imported;
      renamed.push(...(answer.renamed ?? []));
      hasFailures ||= answer.errors.length > 0;
      // The one error that the player can do something about, so it gets a text of its own.
      // `report` uses it only if nothing at all was added.
      if (answer.errors.includes('folder_missing')) {
        reason = folderFailureText(instanceId, 'folder_missing');
      }
      if (answer.errors.length > 0) console.warn('Files were not added:', answer.errors);
    } catch (error) {
      // Caught inside the loop, so the remaining folders still get their files.
      hasFailures = true;
      console.error('Files could not be added:', error);
    }
  }
  report({ imported, total: files.length, hasFailures, reason, renamed });
  if (imported > 0 && files.some(({ subdir }) => subdir === 'shaderpacks')) {
    void tellMissingShaderMod(instanceId);
  }
  // The refresh comes after the report: it takes up to a minute if a platform doesn't answer.
  await contentStore.refreshInstance(instanceId, { force: true });
  // A copy that had to be renamed, say to `a (1).jar`, is listed under its new name, so both kinds
  // of names are looked up.
  await tellOtherLoader(instanceId, [...files.map(({ path }) => fileNameOf(path)), ...renamed]);
}

/** The instance whose page is open, or from which the open project was reached. */
function activeInstanceId(): string | null {
  // On an instance's page the slug is the instance's id. On a project's page the id is in
  // `instanceId`, and missing if the project wasn't reached from an instance.
  const { page, params } = navigationStore;
  if (page !== 'detail' || !params) return null;
  return (params.type === 'instance' ? params.slug : params.instanceId) ?? null;
}

async function chooseImportTarget(
  files: readonly ImportFileRef[],
  { forgeOnly, preferActiveInstance = true }: Options,
): Promise<string | null> {
  // False, when the caller wants the user to be asked, and null, when no instance is open, both
  // lead on to the question.
  const active = preferActiveInstance && activeInstanceId();
  if (active) return active;
  if (instancesStore.instances.length > 0) return addToInstanceStore.pick(files, { forgeOnly });
  toastStore.push({ icon: 'alert-triangle', title: m.drop_no_instances() });
  return null;
}

/** Warns of mods for another loader. Call it after a refresh, which finds out their loaders. */
async function tellOtherLoader(instanceId: string, filenames: readonly string[]): Promise<void> {
  // The refresh may have taken a while, so an instance that's no longer known ends this quietly.
  const instance = instancesStore.getById(instanceId);
  if (!instance) return;
  try {
    const { content } = await api.content.manifest.get(instanceId);
    // The manifest lists the whole content of the instance. Without the check of the names, mods
    // from earlier would be warned of again.
    const unfit = content.filter(
      ({ filename, contentType, loaders }) =>
        filenames.includes(filename) && contentMismatch(instance, contentType, [], loaders),
    );
    if (unfit.length === 0) return;
    toastStore.push({
      icon: 'alert-triangle',
      title: m.drop_other_loader({ names: namesForNotice(unfit.map(({ name }) => name)) }),
      body: otherLoader(instance),
      durationMs: LONG_TOAST_DURATION_MS,
    });
  } catch (error) {
    // The files are already copied and reported, so a failure here only costs the warning.
    console.warn('What was added is unknown:', error);
  }
}

interface Outcome {
  imported: number;
  total: number;
  hasFailures: boolean;
  /** Why no file could be added, if the player can do something about it. */
  reason: string | undefined;
  /**
   * The new names of copies that couldn't keep their own.
   */
  renamed: readonly string[];
}

/**
 * With 2 of 3 files copied the partial title is shown. With all copied but one renamed, the title
 * tells of success, yet the toast keeps the warning icon and stays for 20 seconds, so that the new
 * name can be read.
 */
function report({ imported, total, hasFailures, reason, renamed }: Outcome): void {
  const body = importedText({ count: imported, total, renamed: namesForNotice(renamed) });
  // Without a reason the duration is left undefined, and `push` then uses its default of 6
  // seconds.
  if (imported === 0) {
    toastFailure(
      m.files_import_failed_title(),
      reason ?? m.files_import_failed_message(),
      reason ? LONG_TOAST_DURATION_MS : undefined,
    );
  } else if (hasFailures || renamed.length > 0) {
    toastStore.push({
      icon: 'alert-triangle',
      title: hasFailures ? m.files_import_partial_title() : m.files_imported_title(),
      body,
      durationMs: LONG_TOAST_DURATION_MS,
    });
  } else {
    toastDone(m.files_imported_title(), body);
  }
}

/*
 * Answers the window's requests to show and to change an instance's key bindings. Both requests
 * find the instance, match its game version to a keybind profile, and parse its `options.txt`.
 * Showing turns the two into a view, while saving applies the changes to the parsed document and
 * writes it back to the same file in the same encoding. No state is kept here, so each request
 * reads the file afresh.
 */
import { isUtf8 } from 'node:buffer';
import { readFile, realpath } from 'node:fs/promises';
import path from 'node:path';
import { API } from '../../../bridge/api.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import type { SaveKeybindsResult } from '../../../bridge/records/keybinds.ts';
import { errorCode, errorMessage } from '../../base/errors.ts';
import { writeBytesAtomic } from '../../base/files/atomic.ts';
import { createLogger } from '../../base/log.ts';
import { serve } from '../../core/bridge.ts';
import { refuseMissingFolder } from '../../gamefiles/missing-folder.ts';
import { getVersionCache } from '../../gamefiles/versions/version-cache.ts';
import { getGameRunner } from '../launch/game-runner.ts';
import { getInstanceManager } from '../records/instance-manager.ts';
import { matchKeybindProfile, type KeybindMatch, type ReleaseTimes } from './keybind-profile.ts';
import { applyKeybindChanges, buildKeybindView } from './keybind-view.ts';
import {
  EMPTY_OPTIONS,
  parseOptionsTxt,
  serializeOptionsTxt,
  type OptionsDocument,
} from './options-document.ts';

const log = createLogger('Instances/Keybinds');

/**
 * How long to wait for the list of versions. Only versions that `keybind-tables.ts` lacks need it,
 * such as snapshots and very new releases.
 */
const PATIENCE_MS = 3000;

export function registerKeybindRequests(): void {
  serve(API.instances, {
    async getKeybinds(id) {
      const instance = getInstanceManager().getInstance(id);
      const match = instance && (await matchOf(instance));
      // An unknown instance, an unknown version and a version without a profile end alike, in a
      // view without a match, and the options file isn't read.
      if (!match) return buildKeybindView(undefined, EMPTY_OPTIONS);
      return buildKeybindView(match, (await readOptions(instance)).document);
    },
    async saveKeybinds(id, changes) {
      try {
        return await saveKeybinds(id, changes);
      } catch (error) {
        log.error(`Failed to save keybinds for ${id}:`, error);
        return { success: false, error: errorMessage(error) };
      }
    },
  });
}

async function saveKeybinds(
  id: string,
  changes: Record<string, string>,
): Promise<SaveKeybindsResult> {
  const instance = getInstanceManager().getInstance(id);
  if (!instance) return { success: false, errorCode: 'instance_not_found' };
  refuseMissingFolder(instance);
  const match = await matchOf(instance);
  // Both slow reads come before the check for a running game. No `await` stands between that check
  // and the write, so no launch can slip in between.
  const { file, document, encoding } = await readOptions(instance);
  // When the game ends, it would overwrite these changes with its own settings.
  if (getGameRunner().isLaunchingOrRunning(id)) {
    return { success: false, errorCode: 'instance_running' };
  }
  if (!match) return { success: false, errorCode: 'unsupported_version' };
  // The result holds either the changed document or `unknownKey`. One unknown key therefore
  // refuses the whole request, and the file stays as it was.
  const changed = applyKeybindChanges(match, document, changes);
  if ('unknownKey' in changed) {
    return { success: false, errorCode: 'unknown_key', error: changed.unknownKey };
  }
  const text = serializeOptionsTxt(changed.document);
  writeBytesAtomic(file, Buffer.from(text, encoding));
  return { success: true };
}

async function matchOf({ id }: InstanceRecord): Promise<KeybindMatch | undefined> {
  const version = await getInstanceManager().getGameVersion(id);
  // The loader is passed uncalled, so a match that needs no release times doesn't wait for the
  // manifest.
  return version ? matchKeybindProfile(version, loadReleaseTimes) : undefined;
}

async function loadReleaseTimes(): Promise<ReleaseTimes> {
  try {
    const { versions } = await getVersionCache().getVanillaManifestWithin(PATIENCE_MS);
    return new Map(versions.map((version) => [version.id, version.releaseTime]));
  } catch (error) {
    log.warn(
      'Version manifest unavailable, keybinds fall back to exact matches:',
      errorMessage(error),
    );
    // An empty map instead of an error keeps the request going without the manifest.
    return new Map();
  }
}

interface OptionsFile {
  file: string;
  document: OptionsDocument;
  /** Old versions write in the system's encoding. Read as "latin1", all bytes stay as they were. */
  encoding: 'utf8' | 'latin1';
}

async function readOptions({ directory }: InstanceRecord): Promise<OptionsFile> {
  const file = path.join(directory, 'options.txt');
  try {
    // Instances may share the file by links. Writing to the target keeps the links.
    const target = await realpath(file);
    const bytes = await readFile(target);
    // A lone byte E9 before an ASCII letter is not valid UTF-8, so such a file is read as
    // "latin1", and E9 is written back as E9. An empty file counts as UTF-8.
    const encoding = isUtf8(bytes) ? 'utf8' : 'latin1';
    return { file: target, document: parseOptionsTxt(bytes.toString(encoding)), encoding };
  } catch (error) {
    // Only a missing file counts as empty options. Any other failure must surface, or saving would
    // replace settings that merely couldn't be read.
    if (errorCode(error) !== 'ENOENT') throw error;
    return { file, document: EMPTY_OPTIONS, encoding: 'utf8' };
  }
}

/*
 * Holds the state behind the settings dialog of one instance: the user's edits, what is loaded to
 * support them, and the actions that end in storing, repairing, unlinking or removing. The
 * constructor starts the loads without waiting, and fallback values stand in until each answers.
 * Saving runs in a fixed order: the patch of edited fields, then the changed keys, then, if asked
 * for, the version. A failed step shows an alert, stops the later ones and leaves the dialog open,
 * while whatever was stored before it stays stored.
 */
import { isDefaultInstance } from '../../../bridge/default-instances.ts';
import { errorMessage } from '../../../bridge/error-message.ts';
import type { ModpackLink } from '../../../bridge/records/content.ts';
import type { DefaultJvmArgs } from '../../../bridge/records/game.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import type { SaveKeybindsResult } from '../../../bridge/records/keybinds.ts';
import type { ModdedVersionEntry, VersionEntry } from '../../../bridge/records/versions.ts';
import { showAlert } from '../../base/alerts/alert-dialog-store.svelte.ts';
import { api } from '../../base/api.ts';
import { contentStore } from '../../discover/content-store.svelte.ts';
import { contentUpdatesStore } from '../../discover/content-updates-store.svelte.ts';
import { gameStore } from '../../library/games/game-store.svelte.ts';
import { instancesStore } from '../../library/instances/instances-store.svelte.ts';
import { removeInstance } from '../../library/instances/remove-instance.ts';
import { m } from '../../messages/messages.ts';
import { InstanceEdits } from './instance-edits.svelte.ts';
import { instanceSettingsDialogStore } from './instance-settings-dialog-store.svelte.ts';

/** The launcher's own settings, which apply where the instance has no value of its own. */
interface LauncherDefaults {
  discordRpc: boolean;
  dedicatedGpu: boolean;
}

/** The settings dialog of one instance, from its opening to its closing. */
export class InstanceSettings {
  /** As it was when the dialog opened. */
  readonly instance: InstanceRecord;
  readonly edits: InstanceEdits;
  readonly isDefault: boolean;

  #modpackLink = $state.raw<ModpackLink | null>(null);
  /**
   * Stays in force if the launcher's settings can't be loaded.
   */
  #launcher = $state.raw<LauncherDefaults>({ discordRpc: true, dedicatedGpu: false });
  #defaultJvmArgs = $state.raw<Pick<DefaultJvmArgs, 'args' | 'source'>>({ args: [] });
  /**
   * A failed listing leaves this true, so the instance then counts as having worlds.
   */
  #hasWorlds = $state(true);
  #isSaving = $state(false);
  #isApplyingVersion = $state(false);
  #isRepairing = $state(false);

  constructor(instance: InstanceRecord) {
    this.instance = instance;
    this.edits = new InstanceEdits(instance);
    this.isDefault = isDefaultInstance(instance);
    // The loads are independent. Each catches its own errors, so one that fails keeps the fallback
    // of its field and doesn't disturb the others.
    void this.#loadDefaultJvmArgs();
    void this.#loadLauncherSettings();
    void this.#lookForWorlds();
    if (instance.modpackInfo) void this.#loadModpackLink();
  }

  get modpackLink(): ModpackLink | null {
    return this.#modpackLink?.status === 'linked' ? this.#modpackLink : null;
  }

  /** Also true while the link is still loading. */
  get isModpackLinked(): boolean {
    // While nothing is loaded, the status is undefined, which differs from 'unlinked', so the
    // instance counts as linked. A failed load has the same effect, and the version then stays
    // locked.
    return this.instance.modpackInfo !== undefined && this.#modpackLink?.status !== 'unlinked';
  }

  get launcher(): LauncherDefaults {
    return this.#launcher;
  }

  /** The arguments for the instance's game version; empty until they are known. */
  get defaultJvmArgs(): Pick<DefaultJvmArgs, 'args' | 'source'> {
    return this.#defaultJvmArgs;
  }

  /** Also true until it is known. */
  get hasWorlds(): boolean {
    return this.#hasWorlds;
  }

  get isSaving(): boolean {
    return this.#isSaving;
  }

  get isApplyingVersion(): boolean {
    return this.#isApplyingVersion;
  }

  get isRepairing(): boolean {
    return this.#isRepairing;
  }

  get isRunning(): boolean {
    return gameStore.isRunning(this.instance.id);
  }

  get isVersionChanged(): boolean {
    // For a default or linked instance the version in the edits is ignored, so it can't block
    // saving either.
    return !this.isDefault && !this.isModpackLinked && this.edits.isVersionChanged;
  }

  get canSave(): boolean {
    if (this.#isSaving || !this.edits.name.trim()) return false;
    // A running game blocks only a change of version. Other settings can still be saved.
    return !(this.isVersionChanged && this.isRunning);
  }

  /** Whether the game starts through the launcher's own wrapper, to use the dedicated GPU. */
  get isGpuWrapperActive(): boolean {
    const { javaPath, dedicatedGpu } = this.edits;
    if (api.app.platform !== 'win32' || javaPath.trim()) return false;
    // An empty choice means that the instance follows the launcher: '' with a launcher value of
    // true gives true, while a choice other than 'enabled' and '' gives false whatever the
    // launcher says.
    return dedicatedGpu === 'enabled' || (dedicatedGpu === '' && this.#launcher.dedicatedGpu);
  }

  async save(): Promise<void> {
    this.#isSaving = true;
    // On failure the dialog stays open, and resetting the flag lets the user try again.
    if (await this.#store()) this.#close();
    this.#isSaving = false;
  }

  async saveAndChangeVersion(): Promise<void> {
    const { entry } = this.edits.version;
    // Without an entry nothing happens at all: the other edits aren't stored either.
    if (!entry) return;
    this.#isSaving = true;
    this.#isApplyingVersion = true;
    // The settings go first, and a failure there skips the version change. If the version change
    // is what fails, the settings are already stored and only the dialog stays open.
    if ((await this.#store()) && (await this.#changeVersion(entry))) this.#close();
    this.#isApplyingVersion = false;
    this.#isSaving = false;
  }

  async repair(): Promise<void> {
    this.#isRepairing = true;
    await gameStore.repairInstance(this.instance.id, this.instance.name);
    this.#isRepairing = false;
  }

  /** Throws an error whose message can be shown to the user. */
  async delete(deleteData: boolean): Promise<void> {
    // If this throws, the callback isn't called and the dialog stays open. The callback has to be
    // read before closing, because closing the store drops it along with the instance.
    await removeInstance(this.instance, { deleteData });
    instanceSettingsDialogStore.onDelete?.();
    this.#close();
  }

  /** Throws an error whose message can be shown to the user. */
  async unlinkModpack(): Promise<void> {
    if (!(await contentStore.unlinkModpack(this.instance.id))) {
      throw new Error(m.instance_unlink_modpack_failed());
    }
    // A new object is needed because $state.raw reacts to assignment only, not to a changed
    // property. With the new status, isModpackLinked turns false without another request.
    if (this.#modpackLink) this.#modpackLink = { ...this.#modpackLink, status: 'unlinked' };
  }

  /** The user may have closed the dialog meanwhile, and opened that of another instance. */
  #close(): void {
    // Compares the objects, not their ids. This works because the store holds the record in
    // $state.raw, which returns the very object that was given instead of a proxy.
    if (instanceSettingsDialogStore.instance === this.instance) instanceSettingsDialogStore.close();
  }

  /** Returns whether all was stored; the user is told what was not. */
  async #store(): Promise<boolean> {
    const { edits, instance } = this;
    const patch = edits.toPatch();
    if (!(await instancesStore.update(instance.id, patch))) {
      showAlert({
        type: 'error',
        title: m.settings_instance_save_failed(),
        message: instancesStore.error ?? '',
      });
      return false;
    }
    // Comes before the keys are saved, so the patch is noted as stored even if the keys then fail.
    edits.noteStored(patch);
    // This setting decides whether the modpack's mods are checked for updates.
    if ('allowModpackModUpdates' in patch) {
      // The presence of the key counts, not its value, so turning the setting off starts a check
      // too. Saving doesn't wait for the result.
      void contentUpdatesStore.checkAgain(instance.id, { force: true });
    }
    // Keys are sent by a call of their own. They are emptied only on success, so after a failure
    // the next save sends them again.
    if (Object.keys(edits.keybindChanges).length === 0) return true;
    const answer = await this.#saveKeybinds();
    if (answer.success) {
      edits.keybindChanges = {};
      return true;
    }
    const text = 'error' in answer ? answer.error : undefined;
    showAlert({
      type: 'error',
      title: m.controls_save_failed(),
      message:
        answer.errorCode === 'instance_running'
          ? m.controls_running()
          : text || m.controls_save_failed(),
    });
    return false;
  }

  async #changeVersion(entry: VersionEntry | ModdedVersionEntry): Promise<boolean> {
    const { id, javaComponent } = this.instance;
    const answer = await instancesStore.changeVersion(id, entry);
    if (!answer.success) {
      showAlert({
        type: 'error',
        title: m.instance_general_version_failed_title(),
        message: answer.error || m.instance_general_version_failed_unknown(),
      });
      return false;
    }
    // Changing the version may have replaced the Java runtime that the user has just chosen.
    const chosen = this.edits.javaComponent;
    // Compares with the runtime from when the dialog opened. If that was "java-runtime-gamma" and
    // the user chose "java-runtime-delta", delta is written once more. If both are the same,
    // whatever the version change has set is left alone.
    if (chosen && chosen !== javaComponent) {
      await instancesStore.update(id, { javaComponent: chosen });
    }
    return true;
  }

  async #saveKeybinds(): Promise<SaveKeybindsResult> {
    try {
      // An exception becomes an unsuccessful answer below, so the caller handles thrown and
      // reported failures in one way.
      return await api.instances.saveKeybinds(this.instance.id, { ...this.edits.keybindChanges });
    } catch (error) {
      console.error('Failed to save keybinds:', error);
      return { success: false, error: errorMessage(error) };
    }
  }

  async #loadDefaultJvmArgs(): Promise<void> {
    try {
      const answer = await api.game.getDefaultJvmArgs(this.instance.id);
      // An unsuccessful answer leaves the list empty, without an alert.
      if (answer.success) this.#defaultJvmArgs = answer;
    } catch (error) {
      console.error('Failed to fetch default JVM args:', error);
    }
  }

  async #loadLauncherSettings(): Promise<void> {
    try {
      const { disableDiscordRpc, preferDedicatedGpu } = await api.settings.getAll();
      // The stored setting says "disable", so it is inverted here.
      this.#launcher = { discordRpc: !disableDiscordRpc, dedicatedGpu: preferDedicatedGpu };
    } catch (error) {
      console.error('What the launcher does by default is unknown:', error);
    }
  }

  async #lookForWorlds(): Promise<void> {
    try {
      const saves = await api.instances.listFiles(this.instance.id, 'saves');
      // Only folders count as worlds. Loose files in "saves" leave this false.
      this.#hasWorlds = saves.some(({ isDirectory }) => isDirectory);
    } catch (error) {
      console.error('The worlds of the instance are unknown:', error);
    }
  }

  async #loadModpackLink(): Promise<void> {
    try {
      this.#modpackLink = await api.content.manifest.getModpackLink(this.instance.id);
    } catch (error) {
      console.error('The modpack of the instance is unknown:', error);
    }
  }
}

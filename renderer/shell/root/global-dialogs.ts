/*
 * Lists the dialogs and overlays that can appear over any page, each with a condition and a
 * component to be fetched lazily. Most conditions read a store that other code opens, and the
 * dialog then works with that store by itself. The three dialogs that depend on `rootDialogs` are
 * given properties instead, among them the callbacks that take the player's answer. Two entries
 * are wanted from the beginning, since they must be in the page before anything happens. The
 * functions at the end serve the dialog for a new instance.
 */
import { addFriendDialogStore } from '../../accounts/friends/add-friend-dialog-store.svelte.ts';
import { friendsDrawerStore } from '../../accounts/friends/friends-drawer-store.svelte.ts';
import { alertDialogStore } from '../../base/alerts/alert-dialog-store.svelte.ts';
import { hostsTamperStore } from '../../base/background/hosts-tamper-store.svelte.ts';
import { threatStore } from '../../base/background/threat-store.svelte.ts';
import { updaterStore } from '../../base/background/updater-store.svelte.ts';
import { navigationStore } from '../../base/routing/navigation-store.svelte.ts';
import { addToInstanceStore } from '../../discover/add-files/add-to-instance-store.svelte.ts';
import { changelogStore } from '../../discover/changelog/changelog-store.svelte.ts';
import { externalLinkStore } from '../../discover/external-link-store.svelte.ts';
import { dependencyProposalStore } from '../../discover/install/dependency-proposal-store.svelte.ts';
import { dependentsWarningStore } from '../../discover/install/dependents-warning-store.svelte.ts';
import { installTargetStore } from '../../discover/install/install-target-store.svelte.ts';
import { launcherImportStore } from '../../home/imports/launcher-import-store.svelte.ts';
import { newsArticleDialogStore } from '../../home/news/news-article-dialog-store.svelte.ts';
import { joinServerDialogStore } from '../../home/servers/join-server-dialog-store.svelte.ts';
import { instanceSettingsDialogStore } from '../../instance/settings/instance-settings-dialog-store.svelte.ts';
import { crashDialogStore } from '../../library/crashes/crash-dialog-store.svelte.ts';
import { duplicateDialogStore } from '../../library/duplicate/duplicate-dialog-store.svelte.ts';
import { exportDialogStore } from '../../library/export/export-dialog-store.svelte.ts';
import { gameStore } from '../../library/games/game-store.svelte.ts';
import {
  importModpackDialogStore,
  importOptifineDialogStore,
} from '../../library/imports/file-import-stores.svelte.ts';
import { settingsModalStore } from '../../settings/settings-modal-store.svelte.ts';
import { lazy, type LazyComponent } from './lazy-component.svelte.ts';
import { rootDialogs } from './root-dialogs.svelte.ts';
import { chooseAnalytics, choosePerformanceMode } from './start-notices.ts';

/**
 * Ties the moment a dialog is first needed to the code that brings it in. The condition is a
 * function, so that it reads the store when it is called; a plain boolean would keep the value
 * from the time this module was loaded.
 */
interface GlobalDialog {
  /** Once this is true, the dialog is fetched and mounted; from then on it stays. */
  isWanted: () => boolean;
  /**
   * Holds the import as a function, so building the list fetches no dialog. A static import of a
   * component here would load it together with this module.
   */
  dialog: LazyComponent;
}

/**
 * Dialogs and overlays above every page of the main layout. Each shows and hides itself, by its
 * store or by the properties given here. `LAYER_HEIGHTS` decides which of them is on top, not their
 * order here. A new dialog needs an entry here.
 */
export const GLOBAL_DIALOGS: readonly GlobalDialog[] = [
  {
    // The second function passed to `lazy` supplies the properties. It reads the flag and the
    // defaults anew when called, so a version or loader put into `installTargetStore` before
    // opening reaches the dialog. As the dialog stays mounted, it is `isOpen` that hides it again,
    // not its removal.
    isWanted: () => rootDialogs.newInstance,
    dialog: lazy(
      () => import('../../library/new-instance/NewInstanceDialog.svelte'),
      () => ({
        isOpen: rootDialogs.newInstance,
        defaultMinecraftVersion: installTargetStore.defaultMinecraftVersion,
        defaultLoader: installTargetStore.defaultLoader,
        onCreate: showLibrary,
        onClose: closeNewInstance,
      }),
    ),
  },
  {
    // Without a second function, the component gets no properties from here and depends on its own
    // store for content and closing.
    isWanted: () => duplicateDialogStore.isOpen,
    dialog: lazy(() => import('../../library/duplicate/DuplicateInstanceDialog.svelte')),
  },
  {
    isWanted: () => exportDialogStore.isOpen,
    dialog: lazy(() => import('../../library/export/ExportInstanceDialog.svelte')),
  },
  {
    // This store has no plain flag to read here: a value in `opening` is what calls for the
    // dialog, and undefined means that there is none to show.
    isWanted: () => joinServerDialogStore.opening !== undefined,
    dialog: lazy(() => import('../../home/servers/JoinServerDialog.svelte')),
  },
  {
    isWanted: () => newsArticleDialogStore.isOpen,
    dialog: lazy(() => import('../../home/news/NewsArticleDialog.svelte')),
  },
  {
    isWanted: () => instanceSettingsDialogStore.isOpen,
    dialog: lazy(() => import('../../instance/settings/InstanceSettingsDialog.svelte')),
  },
  {
    isWanted: () => settingsModalStore.isOpen,
    dialog: lazy(() => import('../../settings/SettingsModal.svelte')),
  },
  {
    isWanted: () => friendsDrawerStore.isOpen,
    dialog: lazy(() => import('../../accounts/friends/FriendsDrawer.svelte')),
  },
  {
    isWanted: () => addFriendDialogStore.isOpen,
    dialog: lazy(() => import('../../accounts/friends/AddFriendDialog.svelte')),
  },
  {
    isWanted: () => dependencyProposalStore.isOpen,
    dialog: lazy(() => import('../../discover/install/DependencyProposalDialog.svelte')),
  },
  {
    isWanted: () => dependentsWarningStore.isOpen,
    dialog: lazy(() => import('../../discover/install/DependentsWarningDialog.svelte')),
  },
  {
    // The same store serves two entries: its `isOpen` brings up this picker, while its default
    // version and loader go to the dialog for a new instance.
    isWanted: () => installTargetStore.isOpen,
    dialog: lazy(() => import('../../discover/install/InstallTargetPicker.svelte')),
  },
  {
    isWanted: () => alertDialogStore.isOpen,
    dialog: lazy(() => import('../overlays/AlertDialog.svelte')),
  },
  {
    isWanted: () => crashDialogStore.isOpen,
    dialog: lazy(() => import('../../library/crashes/CrashDialog.svelte')),
  },
  {
    // The comparison is with null exactly, so the store has to use null, not undefined, while no
    // console is shown. Otherwise the dialog would be fetched at once.
    isWanted: () => gameStore.activeConsoleInstance !== null,
    dialog: lazy(() => import('../../library/games/GameConsoleDialog.svelte')),
  },
  {
    // The answer goes to `chooseAnalytics`, which also lets the start move on: the next notice
    // appears only after the choice. Another way of closing this dialog would have to call it too.
    isWanted: () => rootDialogs.analyticsConsent,
    dialog: lazy(
      () => import('../overlays/AnalyticsConsentDialog.svelte'),
      () => ({ open: rootDialogs.analyticsConsent, onChoice: chooseAnalytics }),
    ),
  },
  {
    // Works like the consent dialog, with a flag and a callback of its own, so the two can be
    // asked in different starts.
    isWanted: () => rootDialogs.performanceSuggestion,
    dialog: lazy(
      () => import('../overlays/PerformanceSuggestion.svelte'),
      () => ({ open: rootDialogs.performanceSuggestion, onChoice: choosePerformanceMode }),
    ),
  },
  {
    isWanted: () => importModpackDialogStore.isOpen,
    dialog: lazy(() => import('../../discover/imports/ImportModpackDialogHost.svelte')),
  },
  {
    isWanted: () => importOptifineDialogStore.isOpen,
    dialog: lazy(() => import('../../discover/imports/ImportOptiFineDialogHost.svelte')),
  },
  {
    isWanted: () => launcherImportStore.isOpen,
    dialog: lazy(() => import('../../discover/imports/LauncherImportDialogHost.svelte')),
  },
  {
    isWanted: () => addToInstanceStore.isOpen,
    dialog: lazy(() => import('../../discover/add-files/AddToInstanceDialog.svelte')),
  },
  {
    // Files may be dropped at any time.
    isWanted: () => true,
    dialog: lazy(() => import('../../discover/add-files/FileDropOverlay.svelte')),
  },
  {
    isWanted: () => changelogStore.isOpen,
    dialog: lazy(() => import('../../discover/changelog/VersionChangelogDialog.svelte')),
  },
  {
    isWanted: () => externalLinkStore.isOpen,
    dialog: lazy(() => import('../overlays/ExternalLinkConfirm.svelte')),
  },
  {
    // The condition is a state of the updater, not a request to open something: the dialog is
    // fetched as soon as an update has been downloaded.
    isWanted: () => updaterStore.isDownloaded,
    dialog: lazy(() => import('../updates/UpdateReadyDialog.svelte')),
  },
  {
    isWanted: () => threatStore.isOpen,
    dialog: lazy(() => import('../overlays/MalwareWarningDialog.svelte')),
  },
  {
    isWanted: () => hostsTamperStore.isOpen,
    dialog: lazy(() => import('../overlays/HostsTamperDialog.svelte')),
  },
  {
    // Screen readers announce a toast only if the stack was in the page before it.
    isWanted: () => true,
    dialog: lazy(() => import('../overlays/ToastStack.svelte')),
  },
];

/**
 * Runs after an instance was created. A player who is already in the library stays there without
 * another navigation.
 */
function showLibrary(): void {
  if (navigationStore.page !== 'library') navigationStore.navigateTo('library');
}

/**
 * Hides the dialog and also drops the version and loader it was opened with. If they stayed in the
 * store, the next new instance would start from the defaults of this one, even when opened from
 * elsewhere.
 */
function closeNewInstance(): void {
  rootDialogs.newInstance = false;
  installTargetStore.clearNewInstanceDefaults();
}

import type { JavaProvider } from './java.ts';

/** The launcher's settings. Fields unknown to this version stay in the settings file. */
export interface AppSettings {
  /** Takes effect when the launcher is started again. */
  hardwareAcceleration: boolean;
  alwaysOpenConsoleAsPopout: boolean;
  minimizeToTray: boolean;
  /** Hides the launcher while a game runs, unless the instance says otherwise. */
  minimizeOnLaunch: boolean;
  autoLaunch: boolean;
  autoLaunchMinimized: boolean;
  disableQuickplay: boolean;
  disablePlaytimeTracking: boolean;
  disableModSuggestions: boolean;
  /** Offers betas and alphas among content updates. */
  allowUnstableModUpdates: boolean;
  disableModrinthBlockedModFallback: boolean;
  /** Empty: the launcher's own key is used. */
  curseforgeApiKey: string;
  disableDiscordRpc: boolean;
  /** Takes effect when the launcher is started again. */
  secureDns: boolean;
  disableAnalytics: boolean;
  analyticsConsentChosen: boolean;
  preferDedicatedGpu: boolean;
  preferThirdPartyJava: boolean;
  /** By Java major version, in digits. No entry: the source is chosen automatically. */
  javaSourceOverrides: Record<string, JavaProvider>;
  jvmArgsTextMode: boolean;
  defaultOptions: DefaultLaunchOptions;
  notificationsEnabled: boolean;
  notificationSound: boolean;
  notifyDownloadComplete: boolean;
  /** Covers crashed games too. */
  notifyInstallFailed: boolean;
  notifyFriendActivity: boolean;
  notifyGameRelease: boolean;
  notifyGameSnapshot: boolean;
  /** The newest game release that the last check found. Empty before the first check. */
  lastNotifiedRelease: string;
  lastNotifiedSnapshot: string;
  disableFriendsList: boolean;
  disableDeleteNameConfirmation: boolean;
  disableOfflineAccounts: boolean;
  lowEndDefaultsApplied: boolean;
  disableLibraryPatches: boolean;
  dedicatedGpuLinuxDefaultApplied: boolean;
  welcomeCompleted: boolean;
  welcomeScreenEnabled: boolean;
  /** Only flags that differ from their default. */
  featureFlags: Record<string, boolean>;
}

/** Used where an instance sets nothing of its own. */
export interface DefaultLaunchOptions {
  jvmArgs?: string[];
  /** Lines of the form "KEY=value". */
  envVars?: string;
  preLaunchCommand?: string;
  wrapperCommand?: string;
  postExitCommand?: string;
}

/**
 * Changes to the settings. Options in `defaultOptions` and flags in `featureFlags` that a change
 * doesn't name stay as they are. An option set to undefined is removed; a flag set to null returns
 * to its default.
 */
export type SettingsChange = Partial<Omit<AppSettings, 'featureFlags'>> & {
  featureFlags?: Record<string, boolean | null>;
};

export interface FileFilter {
  name: string;
  /** Without the dot. */
  extensions: string[];
}

export interface OpenFileOptions {
  title?: string;
  defaultPath?: string;
  filters?: FileFilter[];
  /** "openFile" when left out. */
  properties?: ('openFile' | 'openDirectory' | 'multiSelections' | 'showHiddenFiles')[];
}

export interface OpenDirectoryOptions {
  title?: string;
  defaultPath?: string;
}

/** A recently played instance, for the jump list of the Windows taskbar. */
export interface JumpListItem {
  id: string;
  name: string;
  iconPng?: Uint8Array | null;
}

export type ThemeSource = 'system' | 'light' | 'dark';

export type NotificationEvent =
  | 'download-complete'
  | 'install-failed'
  | 'game-crashed'
  | 'friend-activity'
  | 'game-release'
  | 'game-snapshot';

/** A desktop notice, shown if the settings allow it and the main window isn't focused. */
export interface NotificationRequest {
  event: NotificationEvent;
  title: string;
  body?: string;
}

/** What `getPathForFile` takes: a file that was dropped on the page or picked in a file field. */
export interface PickedFile {
  readonly name: string;
  readonly size: number;
}

/** An instance's key bindings. Keys have the game's names, such as "key.keyboard.w". */
export interface KeybindView {
  /** False when the game version is unknown; the lists are empty then. */
  supported: boolean;
  /** The game version whose bindings are shown. */
  basedOn?: string;
  /** In display order. */
  categories: string[];
  bindings: Keybind[];
  /** Bindings that the game itself doesn't have, for example those of mods. */
  foreign: { id: string; currentKey: string }[];
  /** What the user may choose from. */
  keys: KeybindKey[];
  /** English texts for bindings, categories and keys, by their names. */
  labels: Record<string, string>;
}

export interface Keybind {
  id: string;
  category: string;
  defaultKey: string;
  /** With Forge, it may include a second key to hold, as in "key.keyboard.o:CONTROL". */
  currentKey: string;
}

export interface KeybindKey {
  name: string;
  /** GLFW's number for the key or mouse button. */
  code: number;
  type: 'KEYSYM' | 'MOUSE';
}

export type SaveKeybindsResult =
  | { success: true }
  | {
      success: false;
      errorCode: 'instance_not_found' | 'instance_running' | 'unsupported_version';
    }
  | { success: false; errorCode: 'unknown_key'; /** The refused key. */ error: string }
  | { success: false; errorCode?: undefined; error: string };

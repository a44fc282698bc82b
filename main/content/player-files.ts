/** Files in which the game saves the player's servers, settings and hotbars. */
export const SERVER_FILES: readonly string[] = ['servers.dat', 'servers.dat_old'];
export const OPTION_FILES: readonly string[] = [
  'options.txt',
  'optionsof.txt',
  'optionsshaders.txt',
  'hotbar.nbt',
  'optionsviveprofiles.txt',
];

/**
 * Mods, and folders from which some of them take their settings, blocks, items, skins and building
 * plans. If one isn't copied along with a world, the game removes all blocks from it that came from there.
 */
export const MOD_FOLDERS: readonly string[] = [
  'mods',
  'config',
  'defaultconfigs',
  'datapacks',
  'global_packs',
  'openloader',
  'kubejs',
  'scripts',
  'groovy',
  'Flan',
  'tacz',
  'blueprints',
  'figura',
  'emotes',
  'CustomSkinLoader',
  'essential',
  'OneConfig',
  'wynntils',
];

/** Folders in which mods keep maps, marked places and building plans, mostly sorted by world. */
export const MAP_FOLDERS: readonly string[] = [
  'journeymap',
  'xaero',
  'XaeroWaypoints',
  'XaeroWorldMap',
  'voxelmap',
  // FTB Chunks keeps its maps in "local".
  'local',
  'schematics',
];

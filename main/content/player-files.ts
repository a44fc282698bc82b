/** Files in which the game saves the player's servers, settings and hotbars. */
export const SERVER_FILES: readonly string[] = ['servers.dat', 'servers.dat_old'];
export const OPTION_FILES: readonly string[] = [
  'options.txt',
  'optionsof.txt',
  'optionsshaders.txt',
  'hotbar.nbt',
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

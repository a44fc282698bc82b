/** Files at the top of a game folder that the game writes, with what the player has set and saved. */
export const SERVER_FILES: readonly string[] = ['servers.dat', 'servers.dat_old'];
export const OPTION_FILES: readonly string[] = [
  'options.txt',
  'optionsof.txt',
  'optionsshaders.txt',
  'hotbar.nbt',
];

/** Folders in which mods keep maps, marked places and building plans, mostly by the worlds' names. */
export const MAP_FOLDERS: readonly string[] = [
  'journeymap',
  'xaero',
  'XaeroWaypoints',
  'XaeroWorldMap',
  'voxelmap',
  // Those of FTB Chunks.
  'local',
  'schematics',
];

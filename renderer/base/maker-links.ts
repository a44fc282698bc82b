interface MakerLinks {
  website: string;
  discord: string;
  x: string;
  youtube: string;
  reddit: string;
  patreon: string;
  /** The Minecraft pages of Olvero, another service of the maker. */
  olvero: string;
}

/** Pages of the program's maker. There are none yet: links without an address aren't shown. */
export const makerLinks: Partial<MakerLinks> = {};

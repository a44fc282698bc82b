interface MakerLinks {
  website: string;
  discord: string;
  x: string;
  youtube: string;
  reddit: string;
  patreon: string;
  /** The part of Olvero that is about Minecraft. */
  olvero: string;
}

/** Pages of the maker, which has none yet. Links whose address is missing here aren't shown. */
export const makerLinks: Partial<MakerLinks> = {};

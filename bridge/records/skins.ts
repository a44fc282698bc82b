import type { AccountType, SkinVariant } from './accounts.ts';

/** Minecraft's services refuse larger skins. */
export const MAX_SKIN_BYTES = 24_576;

/** What the active Microsoft account wears and owns. */
export interface Appearance {
  /** Without dashes. */
  uuid: string;
  username: string;
  skin?: { url: string; variant: SkinVariant };
  capes: CapeInfo[];
  activeCapeId: string | null;
}

export interface CapeInfo {
  id: string;
  url: string;
  alias: string;
  active: boolean;
}

/** The skin and cape that the account shall wear. */
export interface AppearanceRequest {
  texture:
    { kind: 'bytes'; bytes: Uint8Array } | { kind: 'preset'; id: string } | { kind: 'current' };
  variant: SkinVariant;
  /** Null takes the cape off. Without this field, the worn cape stays. */
  capeId?: string | null | undefined;
}

/** "keep" leaves whatever cape is worn. */
export type PresetCape = { mode: 'keep' } | { mode: 'none' } | { mode: 'id'; id: string };

/** A saved look. Times are milliseconds since 1970. */
export interface SkinPreset {
  id: string;
  /** Without dashes. */
  accountUuid: string;
  /** May be empty. */
  name: string;
  /** SHA-1 of the picture, in lower-case hexadecimal. */
  textureId: string;
  file: string;
  variant: SkinVariant;
  cape: PresetCape;
  createdAt: number;
  updatedAt: number;
  order: number;
}

export interface NewSkinPreset {
  /** A PNG. */
  bytes: Uint8Array;
  name?: string;
  variant: SkinVariant;
  cape: PresetCape;
}

/** A cached skin changed or was removed. */
export interface SkinUpdated {
  uuid: string;
  accountType: AccountType;
}

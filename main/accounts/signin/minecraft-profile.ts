import type { MinecraftProfile, SkinVariant } from '../../../bridge/records/accounts.ts';

/** A profile as the Minecraft services answer it. */
export interface ProfileAnswer {
  /** Without dashes. */
  id: string;
  name: string;
  skins?: { state?: string; url?: string; variant?: string }[];
  capes?: { id: string; state?: string; url: string; alias: string }[];
}

export function isProfileAnswer(value: unknown): value is ProfileAnswer {
  const { id, name } = (value ?? {}) as Partial<ProfileAnswer>;
  return typeof id === 'string' && typeof name === 'string';
}

export function toMinecraftProfile(answer: ProfileAnswer): MinecraftProfile {
  const skin = wornSkin(answer);
  return { uuid: answer.id, username: answer.name, ...(skin && { skin }) };
}

/** The active skin, else the first that has an address. */
export function wornSkin({ skins = [] }: ProfileAnswer): MinecraftProfile['skin'] {
  const usable = skins.filter((skin) => skin.url);
  const worn = usable.find((skin) => skin.state === 'ACTIVE') ?? usable[0];
  if (!worn?.url) return undefined;
  const variant: SkinVariant = worn.variant?.toLowerCase() === 'slim' ? 'slim' : 'classic';
  return { url: worn.url, variant };
}

import type { MinecraftProfile, SkinVariant } from '../../../bridge/records/accounts.ts';

/** A profile as the Minecraft services send it. */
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
export function wornSkin({ skins }: ProfileAnswer): MinecraftProfile['skin'] {
  const usable = withAddress(skins);
  const worn = usable.find((skin) => skin.state === 'ACTIVE') ?? usable[0];
  if (!worn) return undefined;
  const isSlim = String(worn.variant).toLowerCase() === 'slim';
  const variant: SkinVariant = isSlim ? 'slim' : 'classic';
  return { url: worn.url, variant };
}

/** Leaves out entries without an address, so that they can't make a sign-in fail. */
export function withAddress<T extends { url?: string }>(
  textures: readonly T[] | undefined,
): (T & { url: string })[] {
  if (!Array.isArray(textures)) return [];
  return textures.filter((texture) => typeof texture?.url === 'string' && texture.url !== '');
}

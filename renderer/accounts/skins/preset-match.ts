import type { SkinVariant } from '../../../bridge/records/accounts.ts';
import type { PresetCape, SkinPreset } from '../../../bridge/records/skins.ts';

/** The id of the cape to wear with a saved look: null for none, `wornCapeId` to keep the worn one. */
export function resolveCapeChoice<Worn extends string | null | undefined>(
  choice: PresetCape,
  wornCapeId: Worn,
): string | null | Worn {
  if (choice.mode === 'keep') return wornCapeId;
  return choice.mode === 'id' ? choice.id : null;
}

/** The id of the first saved look that is just what the account wears. */
export function findEquippedPreset(
  presets: readonly SkinPreset[],
  textureId: string | null | undefined,
  variant: SkinVariant,
  wornCapeId: string | null,
): string | null {
  if (!textureId) return null;
  const worn = presets.find(
    (preset) =>
      preset.textureId === textureId &&
      preset.variant === variant &&
      resolveCapeChoice(preset.cape, wornCapeId) === wornCapeId,
  );
  return worn?.id ?? null;
}

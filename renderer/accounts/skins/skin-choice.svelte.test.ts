/*
 * Tests SkinChoice together with the real skinStore, while a fake answers the api. A choice
 * derives its state from that store, so the tests load an account there and let the answers settle
 * before they expect a look to be known.
 */
import { expect, test } from 'vitest';
import type { AppearanceRequest, PresetCape, SkinPreset } from '../../../bridge/records/skins.ts';
import { fakeApi } from '../../base/testing/fake-api.ts';
import { sampleAppearance } from '../../base/testing/sample-records.ts';
import { DEFAULT_SKINS } from './default-skins.ts';
import { SkinChoice } from './skin-choice.svelte.ts';
import { skinStore } from './skin-store.svelte.ts';

const ANN = { uuid: 'a'.repeat(32), type: 'microsoft' } as const;

const preset = (id: string, cape: PresetCape) =>
  ({ id, accountUuid: ANN.uuid, textureId: id, variant: 'slim', cape }) as SkinPreset;

// Undefined leaves the cape as it is, null stands for no cape. A look that keeps the cape must
// send undefined: which cape is worn is unknown here, and null would ask for none.
test.each([
  [{ kind: 'default', id: 'steve' }, undefined],
  [{ kind: 'preset', id: 'kept' }, undefined],
  [{ kind: 'preset', id: 'bare' }, null],
  [{ kind: 'preset', id: 'caped' }, 'pine'],
] as const)('%j is put on with the cape %s', async (selection, capeId) => {
  const data = sampleAppearance({ uuid: ANN.uuid, activeCapeId: 'dusk' });
  fakeApi.answer({
    skin: {
      // Nobody knows what is worn.
      getProfile: () => ({ code: 'CONNECTION_ISSUE' }),
      apply: () => ({ code: 'SUCCESS', data }),
      presets: {
        list: () => [
          preset('kept', { mode: 'keep' }),
          preset('bare', { mode: 'none' }),
          preset('caped', { mode: 'id', id: 'pine' }),
        ],
      },
    },
  });
  skinStore.loadForAccount(ANN);
  // The saved skins must have arrived: a selected preset that isn't in the store's list would
  // leave isDirty false and send no request.
  await fakeApi.settled();
  const choice = new SkinChoice();
  expect(choice.isDirty).toBe(false);
  choice.select(selection);
  expect(choice.isDirty).toBe(true);
  await choice.apply();
  // The selection is dropped only if the store reports success.
  expect(choice.isDirty).toBe(false);
  const [[request]] = fakeApi.calls('skin.apply') as [[AppearanceRequest]];
  expect(request.capeId).toBe(capeId);
});

// A known profile without a cape is enough to draw. If the profile stays unknown, the preview
// waits until the cape pictures are ready.
test.each([
  ['a player without a cape', { code: 'SUCCESS', data: sampleAppearance({ uuid: ANN.uuid }) }],
  ['a player of whom the services say nothing', { code: 'CONNECTION_ISSUE' }],
] as const)('skins are drawn once it is known which cape is worn: %s', async (_who, profile) => {
  const [steve] = DEFAULT_SKINS;
  fakeApi.answer({ skin: { getProfile: () => profile } });
  skinStore.loadForAccount(ANN);
  const choice = new SkinChoice();
  // No answer has come yet, so a null cape may just mean that it is unknown.
  expect(choice.previewOfDefault(steve!)).toBeUndefined();
  await fakeApi.settled();
  expect(choice.previewOfDefault(steve!)).toMatchObject({ capeUrl: null });
});

import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import type { Api } from '../../../bridge/api.ts';
import type { Appearance, AppearanceRequest, SkinPreset } from '../../../bridge/records/skins.ts';
import { createAccounts } from '../../../tests/accounts.ts';
import { ManualClock } from '../../../tests/manual-clock.ts';
import { openPage } from '../../../tests/page.ts';
import { MicrosoftServices, type Player } from '../../../tests/services/microsoft.ts';
import { drawCape, drawSkin } from '../../../tests/services/outfits.ts';
import { replaceEndpoints } from '../../core/endpoints.ts';
import { RecordingPlatform } from '../../platform/recording.ts';
import type { AccountManager } from '../signin/account-manager.ts';
import { AppearanceService } from './appearance-service.ts';
import { registerSkinRequests } from './requests.ts';
import { SkinCache } from './skin-cache.ts';
import { textureIdOf } from './skin-picture.ts';
import { SkinPresetStore } from './skin-preset-store.ts';

/**
 * Drawn once for the whole run, as the tests only read these buffers. Two different pictures are
 * enough to tell a kept skin from a replaced one.
 */
const [red, blue] = await Promise.all([drawSkin('#b3402a'), drawSkin('#2a59b3')]);

let folder: string;
let services: MicrosoftServices;
let clock: ManualClock;
let accounts: AccountManager;
let api: Api;
let alex: Player;

// The order matters: the endpoints must point at the local services before the sign-in, and the
// handlers must be registered before a test uses the api.
beforeEach(async () => {
  folder = mkdtempSync(path.join(tmpdir(), 'looks-'));
  const platform = new RecordingPlatform();
  api = openPage(platform);
  services = await new MicrosoftServices().start();
  replaceEndpoints(services.endpoints);
  alex = services.addPlayer('Alex');
  services.wardrobe.dress(alex, red);
  alex.capes = ['pine', 'dusk'].map((id) => ({
    id,
    state: id === 'pine' ? 'ACTIVE' : 'INACTIVE',
    url: `${services.url}/texture/${id}`,
    alias: id,
  }));
  clock = new ManualClock();
  accounts = createAccounts({ folder, platform, services, clock });
  const skins = new SkinCache({ folder: path.join(folder, 'skins') });
  const presets = new SkinPresetStore({
    indexFile: path.join(folder, 'presets.json'),
    pictureFolder: path.join(folder, 'presets'),
  });
  const appearance = new AppearanceService({ accounts, skins, presets });
  registerSkinRequests({ accounts, skins, appearance, presets });
  await accounts.loginMicrosoft();
  // Forgets the requests recorded up to the end of the sign-in, so that the counts in the tests
  // start at zero. The array is emptied in place because the services keep writing to it.
  services.requests.length = 0;
});
afterEach(async () => {
  await services.stop();
  rmSync(folder, { recursive: true });
});

/**
 * Lists the requests that change something, in the order they were sent. A POST to
 * /minecraft/profile/skins is shown as 'POST /skins', and reads are left out.
 */
const changes = () =>
  services.requests
    .filter(({ method }) => method !== 'GET')
    .map(({ method, path }) => `${method} ${path.replace('/minecraft/profile', '')}`);

/** The look that is worn at the start, with changes. */
const look = (more: Partial<AppearanceRequest> = {}): AppearanceRequest => ({
  texture: { kind: 'current' },
  variant: 'classic',
  capeId: 'pine',
  ...more,
});

// The first getProfile saves the worn look and broadcasts the list. The second finds it saved
// already, so one broadcast with one look is heard, not two.
it('tells what is worn, and saves it once', async () => {
  const heard: SkinPreset[][] = [];
  api.skin.presets.onUpdated((presets) => heard.push(presets));
  const { data } = await api.skin.getProfile();
  expect(data).toMatchObject({
    username: 'Alex',
    skin: { variant: 'classic' },
    activeCapeId: 'pine',
    capes: [{ active: true }, { active: false }],
  });
  await api.skin.getProfile();
  const saved = { variant: 'classic', cape: { mode: 'id', id: 'pine' } };
  expect(heard).toMatchObject([[saved]]);
  expect(await api.skin.presets.list()).toEqual(heard[0]);
  expect(await api.skin.currentTextureId()).toBe(textureIdOf(red));
  expect(await api.skin.presets.getTexture(heard[0]![0]!.id)).toEqual(new Uint8Array(red));
  // The address is known: its picture is fetched once.
  expect(services.requestsTo('/texture')).toHaveLength(1);
});

// The look is saved only once its own picture can be had. Saving it during the trouble with the
// old picture would pair the red skin with the slim model.
it('saves a look that was put on elsewhere with its own picture', async () => {
  await api.skin.getProfile();
  services.wardrobe.dress(alex, blue, 'SLIM');
  // The second getProfile meets this failure and leaves the list at one look. The third one gets
  // the blue picture and saves the second look.
  services.trouble('/texture', { status: 503 }, 1);
  await api.skin.getProfile();
  expect(await api.skin.presets.list()).toHaveLength(1);
  await api.skin.getProfile();
  expect(await api.skin.presets.list()).toMatchObject([
    { textureId: textureIdOf(red), variant: 'classic' },
    { textureId: textureIdOf(blue), variant: 'slim' },
  ]);
});

/**
 * Sorted, so that a test can compare which pictures are saved without depending on the order of
 * the list.
 */
const textures = async () =>
  (await api.skin.presets.list()).map(({ textureId }) => textureId).toSorted();

describe('putting on a look', () => {
  // Saves the worn look first, so that the tests below start with exactly one saved look and count
  // only the requests of their own apply.
  beforeEach(async () => {
    await api.skin.getProfile();
    services.requests.length = 0;
  });

  // Each row holds a name, the differences from the worn look and the changing requests they
  // should cause. The red bytes in the first row equal the worn picture, so nothing has to be
  // sent. In the last row the explicit undefined replaces 'pine' when look spreads it, which
  // stands for leaving the cape as it is.
  it.each<[string, Partial<AppearanceRequest>, string[]]>([
    ['the same look', { texture: { kind: 'bytes', bytes: red } }, []],
    ['the other model', { variant: 'slim' }, ['POST /skins']],
    ['another picture', { texture: { kind: 'bytes', bytes: blue } }, ['POST /skins']],
    ['another cape', { capeId: 'dusk' }, ['PUT /capes/active']],
    ['no cape', { capeId: null }, ['DELETE /capes/active']],
    ['the other model with any cape', { variant: 'slim', capeId: undefined }, ['POST /skins']],
  ])('sends only the requests that are needed for %s', async (_name, wanted, expected) => {
    const { code, data } = await api.skin.apply(look(wanted));
    expect(code).toBe('SUCCESS');
    expect(changes()).toEqual(expected);
    // One more request asks what is worn.
    expect(services.requests).toHaveLength(1 + expected.length);
    // A row without a variant keeps the classic model that look fills in.
    expect(data?.skin?.variant).toBe(wanted.variant ?? 'classic');
    // Undefined and null differ here: undefined keeps the worn 'pine', while null takes the cape
    // off and is expected back as null.
    expect(data?.activeCapeId).toBe(wanted.capeId === undefined ? 'pine' : wanted.capeId);
  });

  // The look asked for equals the one read in the setup, but the server has since changed to the
  // blue skin and 'dusk'. Comparing with the earlier reading would send nothing, so both changes
  // prove that apply reads the profile anew.
  it('goes by what is worn, not by what was worn when it last looked', async () => {
    const wanted = look({ texture: { kind: 'bytes', bytes: red } });
    services.wardrobe.dress(alex, blue);
    for (const cape of alex.capes) cape.state = cape.id === 'dusk' ? 'ACTIVE' : 'INACTIVE';
    const { code, data } = await api.skin.apply(wanted);
    expect([code, data?.activeCapeId]).toEqual(['SUCCESS', 'pine']);
    expect(changes()).toEqual(['POST /skins', 'PUT /capes/active']);

    services.requests.length = 0;
    // When the worn look cannot be read there is nothing to compare with, so apply gives up with
    // the code of that failure and sends no change.
    services.trouble('/minecraft/profile', { status: 503 }, 1);
    expect(await api.skin.apply(wanted)).toEqual({ code: 'SERVICE_NOT_AVAILABLE' });
    expect(changes()).toEqual([]);
  });

  // The server still shows the red skin while the saved look already holds the blue one. Apply
  // saves the worn look before changing it, and must not take red for an unsaved look here and add
  // it again.
  it('does not bring back the picture that the player has just replaced in the worn look', async () => {
    const [worn] = await api.skin.presets.list();
    await api.skin.presets.update(worn!.id, { bytes: blue });
    await api.skin.apply(look({ texture: { kind: 'preset', id: worn!.id } }));
    expect(await textures()).toEqual([textureIdOf(blue)]);
  });

  // The picture and model are those already worn, so the cape is the only change. Its refusal must
  // come back as a plain ERROR, not as a code about the image.
  it('does not blame the picture for a cape that the player has no more', async () => {
    expect(await api.skin.apply(look({ capeId: 'sold' }))).toEqual({ code: 'ERROR' });
  });

  // The delay holds the first profile answer back long enough for a second player to sign in and
  // become active. Every later step of the apply must still go to the account it began with.
  it('dresses the account that asked, whoever is active by then', async () => {
    services.trouble('/minecraft/profile', { delayMs: 30 }, 1);
    const applied = api.skin.apply(look({ variant: 'slim', capeId: null }));
    const robin = services.addPlayer('Robin');
    await accounts.loginMicrosoft();
    expect((await applied).data).toMatchObject({ username: 'Alex', activeCapeId: null });
    // Alex has the new model, and Robin's list of skins is still empty, so no upload went to the
    // newly active account.
    expect([alex.skins[0]?.variant, robin.skins]).toEqual(['SLIM', []]);
  });

  // The skin goes through and the cape fails. The result is still SUCCESS, marked with partial,
  // and its data tells the truth about both: the model is slim and 'pine' is still on.
  it('says when only the cape failed', async () => {
    const told: Appearance[] = [];
    api.skin.onAppearanceUpdated((appearance) => told.push(appearance));
    services.trouble('/minecraft/profile/capes', { status: 500 });
    const result = await api.skin.apply(look({ variant: 'slim', capeId: null }));
    expect(result).toMatchObject({
      code: 'SUCCESS',
      partial: 'cape',
      data: { skin: { variant: 'slim' }, activeCapeId: 'pine' },
    });
    // A partial success is broadcast like a full one, and just once, because its data shows what
    // is worn now.
    expect(told).toEqual([result.data]);
    const onlyCape = look({ variant: 'slim', capeId: null });
    // The slim model is already worn by now, so only the cape is left to change. With nothing
    // achieved, its failure becomes the code of the whole result.
    expect((await api.skin.apply(onlyCape)).code).toBe('SERVICE_NOT_AVAILABLE');
  });

  // The saved look is searched for before anything is sent. So not even the profile is read, and
  // the cape stays on although the look asked for none.
  it('changes nothing without the saved picture', async () => {
    const missing = look({ texture: { kind: 'preset', id: 'gone' }, capeId: null });
    expect(await api.skin.apply(missing)).toEqual({ code: 'NOT_FOUND' });
    expect(services.requests).toEqual([]);
  });
});

describe('putting on a look before the worn one was ever saved', () => {
  beforeEach(async () => {
    // Makes the first reading fail, so that no look is saved and the worn skin is not yet known
    // when the tests below apply another.
    services.trouble('/minecraft/profile', { status: 429 }, 1);
    expect((await api.skin.getProfile()).code).toBe('TOO_MANY_REQUESTS');
  });

  // The red look is saved before the change and the blue one after it. Without the earlier step
  // the red skin would be lost by the upload.
  it('saves both', async () => {
    await api.skin.apply(look({ texture: { kind: 'bytes', bytes: blue } }));
    expect(await textures()).toEqual([red, blue].map(textureIdOf).toSorted());
  });

  // Saving the worn look is a courtesy that must not stop the change. The blue look is saved even
  // with the texture server down, as its bytes came with the call, and the single request shows
  // that the failed download is not tried again.
  it('goes on without the worn picture where that cannot be had, and asks for it once', async () => {
    services.trouble('/texture', { status: 503 });
    const { code } = await api.skin.apply(look({ texture: { kind: 'bytes', bytes: blue } }));
    expect(code).toBe('SUCCESS');
    expect(await textures()).toEqual([textureIdOf(blue)]);
    expect(services.requestsTo('/texture')).toHaveLength(1);
  });

  it('goes on where it cannot be saved', async () => {
    // A plain file now stands where the picture folder belongs, so no picture can be written below
    // it. The error from saving must not reach the caller of apply.
    writeFileSync(path.join(folder, 'presets'), 'in the way');
    const { code } = await api.skin.apply(look({ texture: { kind: 'bytes', bytes: blue } }));
    expect(code).toBe('SUCCESS');
  });
});

// A look of kind 'current' carries no bytes, yet the model is changed by a POST to /skins, which
// needs the picture. Without it apply ends with the code of the failed download.
it('does not change the model when the worn picture cannot be fetched', async () => {
  services.trouble('/texture', { status: 404 });
  expect(await api.skin.apply(look({ variant: 'slim' }))).toEqual({ code: 'NOT_FOUND' });
});

/**
 * The red picture padded with zeros to 24,577 bytes, one more than the limit.
 */
const tooLarge = Buffer.concat([red, Buffer.alloc(24_577 - red.length)]);

// The first two rows mark the limit from both sides. Dropping the first byte leaves 24,576 bytes,
// which pass the size check but no longer begin with the PNG signature, so the answer changes to
// INVALID_IMAGE.
it.each([
  ['of 24,577 bytes', tooLarge, 'PAYLOAD_TOO_LARGE'],
  ['of 24,576 bytes', tooLarge.subarray(1), 'INVALID_IMAGE'],
  ['that is no picture', Buffer.from('GIF89a'), 'INVALID_IMAGE'],
  ['of 64 by 48 pixels', withHeight(red, 48), 'INVALID_IMAGE'],
])('refuses a skin %s before any request', async (_name, png, code) => {
  expect(await api.skin.upload(png, 'classic')).toEqual({ code });
  expect(services.requests).toEqual([]);
});

// After the upload the cache must return the very bytes that were sent, and after the reset it
// must return null and not the skin that was just removed.
it('uploads and resets the skin, and the cached one follows', async () => {
  const oldLayout = await drawCape('#000000', '#ffffff');
  expect((await api.skin.upload(oldLayout, 'slim')).code).toBe('SUCCESS');
  expect(await api.skin.get(alex.uuid, 'microsoft')).toEqual(new Uint8Array(oldLayout));
  expect((await api.skin.reset()).code).toBe('SUCCESS');
  expect(await api.skin.get(alex.uuid, 'microsoft')).toBeNull();
});

// A revoked token is replaced without the caller noticing, so the first call succeeds.
it('refreshes a refused token once', async () => {
  clock.advance(300_000);
  services.revoke('minecraft');
  expect((await api.skin.getProfile()).code).toBe('SUCCESS');
  // Two refusals in a row use up the single renewal: the request and its repetition both get a
  // 401, and the call ends with ERROR.
  services.trouble('/minecraft/profile', { status: 401 }, 2);
  expect(await api.skin.reset()).toEqual({ code: 'ERROR' });
});

it('fetches textures from the texture server only', async () => {
  const url = services.wardrobe.hang(red);
  expect(await api.skin.fetchTexture(url)).toEqual(new Uint8Array(red));
  services.requests.length = 0;
  for (const other of [url.replace('127.0.0.1', 'localhost'), 'file:///etc/passwd', '']) {
    expect(await api.skin.fetchTexture(other)).toBeNull();
  }
  // The refusals happen before any network traffic, so the server has heard nothing.
  expect(services.requests).toEqual([]);
  // Profiles name their pictures with http.
  replaceEndpoints({ MINECRAFT_TEXTURES_BASE: services.url.replace('http', 'https') });
  // The table now names an https server. The address with http must not be fetched in plain text,
  // so no request may show up.
  expect(await api.skin.fetchTexture(url)).toBeNull();
  expect(services.requests).toEqual([]);
});

// Two looks with the same picture, model and cape are kept apart by their ids: removing the first
// leaves the second in the list. Removing it again answers ok false, and updating it answers
// NOT_FOUND.
it('keeps, changes and removes saved looks', async () => {
  const cape = { mode: 'keep' } as const;
  const create = () => api.skin.presets.create({ bytes: red, variant: 'slim', cape });
  const [first, second] = [(await create()).data!, (await create()).data!];
  expect(await api.skin.presets.reorder([second.id, first.id])).toEqual({ ok: true });
  expect(await api.skin.presets.remove(first.id)).toEqual({ ok: true });
  expect(await api.skin.presets.remove(first.id)).toEqual({ ok: false });
  expect(await api.skin.presets.update(first.id, {})).toEqual({ code: 'NOT_FOUND' });
  const changed = await api.skin.presets.update(second.id, { name: 'Best' });
  expect(await api.skin.presets.list()).toEqual([changed.data]);
  // A height of 65 makes the picture invalid. Both create and update have to check the bytes, as
  // either could put them in the store.
  const picture = { bytes: withHeight(red, 65), variant: 'slim', cape } as const;
  expect(await api.skin.presets.create(picture)).toEqual({ code: 'INVALID_IMAGE' });
  expect(await api.skin.presets.update(second.id, picture)).toEqual({ code: 'INVALID_IMAGE' });
});

// The offline account shares the name Alex but is not a Microsoft account, so there is no active
// uuid. Calls with a result code answer FORBIDDEN, while the others answer with an empty list, ok
// false or null.
it('refuses everything about looks for an offline account', async () => {
  accounts.loginOffline('Alex');
  const refused = { code: 'FORBIDDEN' };
  expect(await api.skin.getProfile()).toEqual(refused);
  expect(await api.skin.upload(red, 'slim')).toEqual(refused);
  expect(await api.skin.apply(look())).toEqual(refused);
  expect(await api.skin.presets.list()).toEqual([]);
  expect(await api.skin.presets.reorder([])).toEqual({ ok: false });
  expect(await api.skin.refreshActive('')).toBeNull();
  expect(services.requests).toEqual([]);
  // This call names the uuid itself and does not depend on the active account, so it goes on
  // working.
  expect(await api.skin.get(alex.uuid, 'microsoft')).toEqual(new Uint8Array(red));
});

/**
 * Returns a copy that claims another height. In a PNG the height is a big-endian number at byte
 * 20, after the signature of 8 bytes, the length and type of the first chunk and the width, each
 * of 4. Copying first matters, since the other tests share the red picture.
 */
function withHeight(png: Buffer, height: number): Buffer {
  const changed = Buffer.from(png);
  changed.writeUInt32BE(height, 20);
  return changed;
}

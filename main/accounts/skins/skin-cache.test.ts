/*
 * Checks the skin cache against local services, a real folder and a clock that the tests move by
 * hand. They follow a skin from the profile request through the picture request to the file on
 * disk, and look at when each step is repeated, skipped or refused. A second cache on the same
 * folder plays the part of a later run. Broadcasts about changed skins are collected in a list, as
 * checks can finish after the call that started them.
 */
import { mkdtempSync, readdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { until } from '../../../tests/until.ts';
import type { SkinUpdated } from '../../../bridge/records/skins.ts';
import { ManualClock } from '../../../tests/manual-clock.ts';
import { openPage } from '../../../tests/page.ts';
import { MicrosoftServices, type Player } from '../../../tests/services/microsoft.ts';
import { drawSkin } from '../../../tests/services/outfits.ts';
import { replaceEndpoints } from '../../core/endpoints.ts';
import { RecordingPlatform } from '../../platform/recording.ts';
import { SkinCache } from './skin-cache.ts';
import { fetchTexture } from './texture-download.ts';

const [red, blue, green] = await Promise.all([
  drawSkin('#b3402a'),
  drawSkin('#2a59b3'),
  drawSkin('#2ab340'),
]);
/**
 * Stands for the page that a network filter sends in place of a picture.
 */
const page = Buffer.from('<!doctype html><h1>Blocked</h1>');

let folder: string;
let services: MicrosoftServices;
let clock: ManualClock;
let skins: SkinCache;
let steve: Player;
let heard: SkinUpdated[];

beforeEach(async () => {
  folder = mkdtempSync(path.join(tmpdir(), 'skins-'));
  services = await new MicrosoftServices().start();
  replaceEndpoints(services.endpoints);
  steve = services.addPlayer('Steve');
  // Files carry the real time.
  clock = new ManualClock(Date.now());
  // The clock is passed in so that the tests can age a skin without waiting.
  skins = new SkinCache({ folder, clock });
  heard = [];
  openPage(new RecordingPlatform()).skin.onUpdated((change) => heard.push(change));
});
afterEach(async () => {
  await services.stop();
  rmSync(folder, { recursive: true });
});

const profileRequests = () => services.requestsTo('/session');

// Both calls start before either has finished, so the second must join the work of the first.
it('fetches a skin once for all who want it, and keeps it', async () => {
  services.wardrobe.dress(steve, red);
  const both = [
    skins.getCachedSkin(steve.uuid, 'microsoft'),
    skins.getCachedSkin(steve.uuid, 'microsoft'),
  ];
  expect(await Promise.all(both)).toEqual([red, red]);
  // One request for the profile and one for the picture, although two callers asked.
  expect(services.requests).toHaveLength(2);
  await services.stop();
  // The server is stopped by now, so this new cache can only have the skin from the file that the
  // first one wrote.
  const next = new SkinCache({ folder });
  expect(await next.getCachedSkin(steve.uuid, 'microsoft')).toEqual(red);
  expect(readdirSync(folder)).toContain(`${steve.uuid}.png`);
});

// The caller is not kept waiting for the check. It gets the old red skin, and the blue one is
// announced later through the broadcast.
it('returns an old skin at once and tells when there is another', async () => {
  services.wardrobe.dress(steve, red);
  await skins.getCachedSkin(steve.uuid, 'microsoft');
  services.wardrobe.dress(steve, blue);
  // After 31 minutes the kept skin is old enough to be checked again.
  clock.advance(31 * 60_000);
  expect(await skins.getCachedSkin(steve.uuid, 'microsoft')).toEqual(red);
  await until(() => expect(heard).toEqual([{ uuid: steve.uuid, accountType: 'microsoft' }]));
  // The check asks for a fresh profile, since a cached answer could still name the old skin.
  expect(profileRequests().at(-1)?.headers['cache-control']).toBe('no-cache');
  // The same picture again is no news.
  await skins.revalidateActiveSkin(steve.uuid, 'microsoft');
  expect(heard).toHaveLength(1);
});

// A file dated a year ahead has a negative age and would look fresh for that whole year. Such a
// date must lead to a check, which then finds the blue skin.
it('checks a skin that was kept while the clock was wrong', async () => {
  services.wardrobe.dress(steve, red);
  await skins.getCachedSkin(steve.uuid, 'microsoft');
  const nextYear = new Date(clock.now() + 365 * 86_400_000);
  utimesSync(path.join(folder, `${steve.uuid}.png`), nextYear, nextYear);
  services.wardrobe.dress(steve, blue);
  await skins.getCachedSkin(steve.uuid, 'microsoft');
  await until(() => expect(heard).toHaveLength(1));
});

// The server has the blue picture at this address while red is stored for it, so a download would
// show. The second cache returns red without a texture request, which means that the address was
// kept on disk along with the bytes.
it('keeps uploaded bytes while the skin has the same address, also in later runs', async () => {
  services.wardrobe.dress(steve, blue);
  const { url } = steve.skins[0]!;
  skins.storeSkin(steve.uuid, red, url);
  const next = new SkinCache({ folder, clock });
  await next.revalidateActiveSkin(steve.uuid, 'microsoft');
  expect(await next.getSkinAt(steve.uuid, url)).toEqual(red);
  expect(services.requestsTo('/texture')).toEqual([]);

  services.wardrobe.dress(steve, green);
  expect(await next.forceRefreshSkin(steve.uuid, 'microsoft')).toEqual(green);
  // The kept picture now belongs to the green skin's address. Asking for the old address must give
  // null and not a picture from elsewhere.
  expect(await next.getSkinAt(steve.uuid, url)).toBeNull();
});

// The pause is 300,000 ms. At 299,999 ms the second check sends nothing, and one millisecond later
// the third one asks again.
it('leaves a failed check alone for five minutes', async () => {
  services.wardrobe.dress(steve, red);
  services.trouble('/session', { status: 404 });
  const check = () => skins.revalidateActiveSkin(steve.uuid, 'microsoft');
  await check();
  clock.advance(299_999);
  await check();
  expect(profileRequests()).toHaveLength(1);
  clock.advance(1);
  await check();
  expect(profileRequests()).toHaveLength(2);
  services.recover();
  // The second failure has just begun another pause, but a forced refresh does not wait for it.
  expect(await skins.forceRefreshSkin(steve.uuid, 'microsoft')).toEqual(red);
});

describe('a player without a picture', () => {
  const ask = () => skins.getCachedSkin(steve.uuid, 'microsoft');

  // That the profile has no skin is an answer worth remembering, so the second call sends nothing.
  // A forced refresh still finds a skin that was added later and replaces the remembered answer.
  it('is asked about once when the profile has none, until a skin comes', async () => {
    expect(await ask()).toBeNull();
    expect(await ask()).toBeNull();
    expect(profileRequests()).toHaveLength(1);
    services.wardrobe.dress(steve, red);
    expect(await skins.forceRefreshSkin(steve.uuid, 'microsoft')).toEqual(red);
    expect(await ask()).toEqual(red);
  });

  // With the list of players emptied, the service knows nobody. This is remembered in the same way
  // as a profile without a skin.
  it('is asked about once when nobody knows the player', async () => {
    services.players.length = 0;
    expect(await ask()).toBeNull();
    expect(await ask()).toBeNull();
    expect(profileRequests()).toHaveLength(1);
  });

  it('gets none from another host than that of the pictures', async () => {
    services.wardrobe.dress(steve, red);
    // The address still leads to the same server, so only the comparison of host names can keep
    // the picture from being fetched.
    steve.skins[0]!.url = steve.skins[0]!.url.replace('127.0.0.1', 'localhost');
    expect(await ask()).toBeNull();
    expect(services.requestsTo('/texture')).toEqual([]);
  });

  // A failed download says nothing about whether the player has a skin. It must not be remembered
  // as 'none', so the next call tries again at once.
  it('is asked about again after trouble', async () => {
    services.wardrobe.dress(steve, red);
    services.trouble('/texture', { status: 404 }, 1);
    expect(await ask()).toBeNull();
    expect(await ask()).toEqual(red);
  });

  // A file that holds no picture counts as no file at all: the skin is downloaded again instead of
  // being returned or reported broken.
  it.each([
    ['was empty', ''],
    ['is a web page', page],
  ])('has one again when the file %s', async (_, content) => {
    services.wardrobe.dress(steve, red);
    writeFileSync(path.join(folder, `${steve.uuid}.png`), content);
    expect(await ask()).toEqual(red);
  });

  it('does not get the web page of a filter as a skin', async () => {
    services.wardrobe.dress(steve, red);
    const { url } = steve.skins[0]!;
    // The status is 200, so only a look at the bytes can tell that this is not a picture. Both the
    // cache and the direct download have to check them, and the cache must not remember the
    // refusal.
    services.trouble('/texture', { status: 200, body: page.toString() });
    expect(await ask()).toBeNull();
    expect(await fetchTexture(url)).toBeNull();
    services.recover();
    expect(await ask()).toEqual(red);
  });
});

// The skin is red and the cape blue, so a mix-up of the two pictures would show.
it('asks the maker for the skins and capes of offline accounts', async () => {
  services.wardrobe.dress(steve, red);
  const url = services.wardrobe.hang(blue);
  steve.capes = [{ id: 'cape', state: 'ACTIVE', url, alias: 'Cape' }];
  // Puts dashes after 8, 4, 4 and 4 digits, which leaves 12 at the end. Offline accounts are asked
  // for in this form here, and the service must still find the player.
  const dashed = steve.uuid.replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-');
  expect(await skins.getCachedSkin(dashed, 'offline')).toEqual(red);
  const [request] = services.requestsTo('/profile/secure');
  expect(request?.headers['user-agent']).toBe('tarnwick/3.2');
  expect(await skins.fetchCape(dashed, 'offline')).toEqual(blue);
  // Fetching the cape has not replaced the kept skin.
  expect(await skins.getCachedSkin(dashed, 'offline')).toEqual(red);

  replaceEndpoints({ VEXMOOR_SESSION_PROFILE_BASE: '' });
  // A forced refresh that gets no new picture returns the kept one and does not throw.
  expect(await skins.forceRefreshSkin(dashed, 'offline')).toEqual(red);
});

// None of these is a uuid. The name '../accounts' would lead out of the folder if it became part
// of a file path, and the 32 letters g have the right length but are not hexadecimal digits.
it.each(['', '../accounts', 'steve', 'g'.repeat(32)])('asks nobody about "%s"', async (uuid) => {
  expect(await skins.getCachedSkin(uuid, 'microsoft')).toBeNull();
  expect(await skins.fetchCape(uuid, 'offline')).toBeNull();
  // Storing has to check the uuid as well, since it writes a file without asking any service
  // first. The folder must stay empty.
  skins.storeSkin(uuid, red, undefined);
  expect(services.requests).toEqual([]);
  expect(readdirSync(folder)).toEqual([]);
});

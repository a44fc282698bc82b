/*
 * Plays the skin and cape side of the Minecraft services, all in memory. The constructor registers
 * its routes on the `MicrosoftServices` it is given and changes the player objects found there in
 * place, so an upload or a cape change shows up in the next public profile. Pictures are kept
 * apart from players: a skin holds only an address, and the texture route turns that address back
 * into bytes.
 */
import type { EndpointTable } from '../../main/core/endpoints.ts';
import { hashOf } from './archives.ts';
import type { MicrosoftServices, Player } from './microsoft.ts';
import type { StandInAnswer, StandInRequest } from './server.ts';

/** Skins and capes: how players change them, their pictures, and the public profiles. */
export class Wardrobe {
  readonly #services: MicrosoftServices;
  /**
   * Pictures by the SHA-256 of their bytes. Nothing is removed, so the address of a skin still
   * answers after the player has taken it off.
   */
  readonly #pictures = new Map<string, Buffer>();

  constructor(services: MicrosoftServices) {
    this.#services = services;
    services.onMinecraft('POST', '/minecraft/profile/skins', (player, request) =>
      this.#upload(player, request),
    );
    services.onMinecraft('DELETE', '/minecraft/profile/skins/active', (player) => {
      player.skins = [];
      return { body: profileOf(player) };
    });
    // A body without `capeId` passes undefined, not null. It matches no cape and ends in status
    // 400 instead of taking the cape off.
    services.onMinecraft('PUT', '/minecraft/profile/capes/active', (player, { body }) =>
      putOnCape(player, JSON.parse(body.toString()).capeId),
    );
    services.onMinecraft('DELETE', '/minecraft/profile/capes/active', (player) =>
      putOnCape(player, null),
    );
    services.on('GET', '/texture/:id', ({ params }) => {
      const body = this.#pictures.get(params.id ?? '');
      return body ? { body } : { status: 404 };
    });
    services.on('GET', '/session/minecraft/profile/:uuid', ({ params }) =>
      this.#publicProfile(params.uuid),
    );
    // The skin service of the launcher's maker answers in the same form.
    services.on('GET', '/profile/secure/:uuid.json', ({ params }) =>
      this.#publicProfile(params.uuid),
    );
  }

  get endpoints(): Partial<EndpointTable> {
    const { url } = this.#services;
    // The textures base is the bare address, because `hang` adds `/texture/` itself.
    return {
      MINECRAFT_SKINS_URL: `${url}/minecraft/profile/skins`,
      MINECRAFT_ACTIVE_SKIN_URL: `${url}/minecraft/profile/skins/active`,
      MINECRAFT_ACTIVE_CAPE_URL: `${url}/minecraft/profile/capes/active`,
      MINECRAFT_TEXTURES_BASE: url,
      MOJANG_SESSION_PROFILE_BASE: `${url}/session/minecraft/profile`,
      VEXMOOR_SESSION_PROFILE_BASE: `${url}/profile/secure`,
    };
  }

  /** Stores a picture and returns its address. */
  hang(picture: Buffer): string {
    // The same bytes give the same id, so hanging a picture twice keeps one entry and one address.
    const id = hashOf(picture, 'sha256');
    this.#pictures.set(id, picture);
    return `${this.#services.url}/texture/${id}`;
  }

  /** Puts a skin on a player, as the game's web site does. */
  dress(player: Player, picture: Buffer, variant: 'CLASSIC' | 'SLIM' = 'CLASSIC'): void {
    // Replaces the whole list, so a player has at most one skin here and it is the active one.
    player.skins = [{ id: 'skin', state: 'ACTIVE', url: this.hang(picture), variant }];
  }

  async #upload(player: Player, { headers, body }: StandInRequest): Promise<StandInAnswer> {
    const type = headers['content-type'] ?? '';
    // `Response` serves as the parser for the multipart form. It needs the original content type,
    // which carries the boundary between the parts.
    const form = await new Response(new Uint8Array(body), {
      headers: { 'content-type': type },
    }).formData();
    const [variant, file] = [form.get('variant'), form.get('file')];
    // The form spells variants in lower case, the profile in upper case: `slim` is stored as
    // `SLIM`. A plain text field named `file` is no `File` and is refused.
    const isRight =
      (variant === 'classic' || variant === 'slim') &&
      file instanceof File &&
      file.type === 'image/png';
    if (!isRight) return { status: 400, body: { errorMessage: 'Could not read the skin' } };
    const picture = Buffer.from(await file.arrayBuffer());
    this.dress(player, picture, variant === 'slim' ? 'SLIM' : 'CLASSIC');
    return { body: profileOf(player) };
  }

  #publicProfile(uuid: string | undefined): StandInAnswer {
    // A malformed id gives 400, while a well-formed one that belongs to nobody gives 204 without a
    // body. Dashes and capital letters count as malformed.
    if (!/^[\da-f]{32}$/.test(uuid ?? '')) return { status: 400 };
    const player = this.#services.players.find((each) => each.uuid === uuid);
    if (!player) return { status: 204 };
    const skin = player.skins.find(isActive);
    const cape = player.capes.find(isActive);
    // Spreading undefined or false adds nothing, so a missing skin or cape leaves out its key
    // altogether. Only a slim skin gets `metadata`; a classic one is just `{ url }`.
    const textures = {
      ...(skin && {
        SKIN: { url: skin.url, ...(skin.variant === 'SLIM' && { metadata: { model: 'slim' } }) },
      }),
      ...(cape && { CAPE: { url: cape.url } }),
    };
    const value = Buffer.from(JSON.stringify({ profileName: player.name, textures }));
    const properties = [{ name: 'textures', value: value.toString('base64') }];
    return { body: { id: player.uuid, name: player.name, properties } };
  }
}

/** Returns the player's own profile, as the Minecraft services send it. */
export function profileOf({ uuid, name, skins, capes }: Player): object {
  return { id: uuid, name, skins, capes, profileActions: {} };
}

function putOnCape(player: Player, capeId: string | null): StandInAnswer {
  // Checked before anything changes, so an unknown id leaves the current cape on. Null passes and
  // equals no id, which makes every cape inactive in the loop below.
  if (capeId !== null && !player.capes.some((cape) => cape.id === capeId)) return { status: 400 };
  for (const cape of player.capes) cape.state = cape.id === capeId ? 'ACTIVE' : 'INACTIVE';
  return { body: profileOf(player) };
}

function isActive({ state }: { state: string }): boolean {
  return state === 'ACTIVE';
}

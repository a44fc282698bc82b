/*
 * Serves a fixed list of game servers, with details for each one. The short plans are filled up
 * into full entries once, at the start, and both the list and the detail route read those same
 * entries. Picture addresses come from the picture service, which must already be running because
 * its address contains its port.
 */
import type { ServerDetail, ServerEntry, ServerList } from '../../bridge/records/servers.ts';
import { modrinthId } from './catalogue/catalogue.ts';
import type { PictureService } from './pictures.ts';
import { StandIn } from './server.ts';

/**
 * A plan needs only a name and an address. Its `icon` is the name of a picture and is not part of
 * the finished entry.
 */
type Plan = Partial<ServerEntry> & Pick<ServerEntry, 'name' | 'address'> & { icon?: string };

/**
 * The order matters, since toServer derives ids and ranks from it. The entries differ on purpose
 * in what they leave out: some have no icon, message or region, and one has room for zero players.
 */
const PLANS: Plan[] = [
  {
    name: 'Quiet Valley',
    address: 'valley.example.org',
    icon: 'Grass',
    motd: '§aBuild in peace\n§7Survival since 2015',
    tags: ['survival', 'economy'],
    version: { min: '1.12.2', max: '1.20.4' },
    players: { online: 1240, max: 5000 },
    featured: true,
    pro: true,
    region: 'europe',
  },
  {
    name: 'Block Arena',
    address: 'arena.example.org',
    port: 25570,
    icon: 'Brick',
    motd: '§c§lFight!§r §eNew season',
    tags: ['pvp', 'minigames'],
    version: { min: '1.20.1', max: '1.20.4' },
    players: { online: 734, max: 2000 },
    premium: true,
    region: 'north_america',
  },
  {
    name: 'The Lantern Road',
    address: 'road.example.org',
    tags: ['modded', 'adventure', 'roleplay', 'friendly'],
    version: { min: '1.20.4', max: '1.20.4' },
    players: { online: 58, max: 100 },
    featured: true,
    region: 'europe',
    modpack: {
      platform: 'modrinth',
      projectId: modrinthId('lantern-road'),
      name: 'Lantern Road',
      author: 'Marlowe',
    },
  },
  {
    name: 'Skyblock and One Hundred Other Islands in a Sea Without End',
    address: 'islands-in-a-sea-without-end.example.org',
    icon: 'Water',
    motd: '  §b~ ~ §fIslands §b~ ~  ',
    tags: ['skyblock', 'survival'],
    version: { min: '1.8', max: '1.21.4' },
    players: { online: 12_408, max: 20_000 },
    region: 'asia',
  },
  {
    name: 'Old Times',
    address: 'old.example.org',
    icon: 'Planks_Oak',
    tags: ['anarchy'],
    version: { min: '1.7.10', max: '1.7.10' },
    players: { online: 3, max: 20 },
    country: 'Poland',
  },
  {
    name: 'Redstone College',
    address: 'college.example.org',
    icon: 'Redstone_Block',
    tags: ['creative', 'redstone'],
    version: { min: '1.19', max: '1.21.1' },
    players: { online: 0, max: 0 },
    premium: true,
    region: 'europe',
  },
];

/** Starts Olvero, a service of the launcher's maker that lists public game servers. */
export async function startOlvero(pictures: PictureService): Promise<StandIn> {
  const olvero = await new StandIn('olvero').start();
  const servers = PLANS.map((plan, index) => toServer(plan, index, pictures));
  // The totals are computed from the entries, so they stay right when a plan changes. Here they
  // give 14443 players on 6 servers.
  const list: ServerList = {
    servers,
    total_players: servers.reduce((sum, { players }) => sum + players.online, 0),
    total_servers: servers.length,
    generated_at: '2026-01-02T12:00:00Z',
  };
  olvero.get('/api/servers.json', list);
  olvero.on('GET', '/api/servers/:id', ({ params }) => {
    // The id in the path is text and the entry's is a number, so they are compared as text: "1"
    // finds the first server and "01" finds none.
    const server = servers.find(({ id }) => String(id) === params.id);
    if (!server) return { status: 404, body: { error: 'not found' } };
    // A server without room for players counts as offline, which here is Redstone College. The
    // cover uses the server's id as its seed, as the banner does, so both show the same scene in
    // different widths.
    const detail: ServerDetail = {
      online: server.players.max > 0,
      description: `# ${server.name}\n\nA server to try things with.\nSee [its rules](https://${server.address}/rules).`,
      language: 'english',
      createdAt: '2015-05-01T00:00:00Z',
      links: [{ url: `https://${server.address}/`, label: 'Web site' }],
      ...(server.featured && { coverUrl: pictures.scene(server.id, 1600) }),
    };
    return { body: detail };
  });
  olvero.on('POST', '/api/servers/:id/ip-copy', () => ({ status: 204 }));
  olvero.endpoints = {
    SERVERS_API_URL: `${olvero.url}/api/servers.json`,
    SERVER_API_BASE: `${olvero.url}/api/servers`,
  };
  return olvero;
}

/**
 * Takes `icon` out of the plan so that it does not end up in the entry, where `favicon` holds the
 * full address instead.
 */
function toServer({ icon, ...plan }: Plan, index: number, pictures: PictureService): ServerEntry {
  // Counts from 1 and serves as id, ranking, position and picture seed. Moving a plan therefore
  // changes all four.
  const place = index + 1;
  // The plan is spread last so that its values replace the defaults. A field explicitly set to
  // undefined would also replace one.
  return {
    id: place,
    tags: [],
    version: { min: '1.20.4', max: '1.20.4' },
    players: { online: 0, max: 100 },
    featured: false,
    ranking: place,
    position: place,
    pro: false,
    premium: false,
    ...(icon && { favicon: pictures.icon(icon) }),
    ...(plan.featured && { bannerImage: { url: pictures.scene(place, 1000), isVideo: false } }),
    ...plan,
  };
}

import type { ServerDetail, ServerEntry, ServerList } from '../../bridge/records/servers.ts';
import { StandIn } from './server.ts';

const SERVERS: ServerEntry[] = [
  {
    id: 1,
    name: 'Quiet Valley',
    address: 'valley.example.org',
    motd: '§aBuild in peace\n§7Survival since 2015',
    tags: ['survival', 'economy'],
    version: { min: '1.12.2', max: '1.20.4' },
    players: { online: 120, max: 500 },
    featured: true,
    ranking: 1,
    position: 1,
    pro: true,
    premium: false,
    region: 'EU',
    country: 'PL',
  },
  {
    id: 2,
    name: 'Block Arena',
    address: 'arena.example.org',
    port: 25570,
    motd: '§cFight!',
    tags: ['pvp', 'minigames'],
    version: { min: '1.20.1', max: '1.20.4' },
    players: { online: 34, max: 200 },
    featured: false,
    ranking: 2,
    position: 2,
    pro: false,
    premium: true,
    region: 'US',
    country: 'US',
  },
];

/** The sister service: public game servers. */
export async function startOlvero(): Promise<StandIn> {
  const olvero = await new StandIn('olvero').start();
  const list: ServerList = {
    servers: SERVERS,
    total_players: SERVERS.reduce((sum, { players }) => sum + players.online, 0),
    total_servers: SERVERS.length,
    generated_at: '2026-01-02T12:00:00Z',
  };
  olvero.get('/api/servers.json', list);
  olvero.on('GET', '/api/servers/:id', ({ params }) => {
    const server = SERVERS.find(({ id }) => String(id) === params.id);
    if (!server) return { status: 404, body: { error: 'not found' } };
    const detail: ServerDetail = {
      online: true,
      description: `# ${server.name}\n\nA server to try things with.`,
      language: 'en',
      createdAt: '2015-05-01T00:00:00Z',
      links: [{ url: `https://${server.address}/`, label: 'Web site' }],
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

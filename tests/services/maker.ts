import type { NewsFeed, RemoteConfig } from '../../bridge/records/news.ts';
import { StandIn } from './server.ts';

const NEWS: NewsFeed = {
  entries: [
    {
      id: 'welcome',
      title: 'Welcome to Tarnwick',
      text: 'This is a piece of news, served on your own machine.',
      date: '2026-01-02',
      category: 'Minecraft: Java Edition',
      tag: 'News',
      playPageImage: { url: '/images/welcome.png' },
      newsPageImage: { url: '/images/welcome.png' },
      readMoreLink: 'https://www.minecraft.net/',
    },
    {
      id: 'plain',
      title: 'News without a picture',
      text: 'Not every piece of news has one.',
      date: '2025-12-20',
      category: 'Minecraft: Java Edition',
      readMoreLink: 'https://www.minecraft.net/',
    },
  ],
};

const REMOTE_CONFIG: RemoteConfig = { dashboardVariant: 'full' };

/** A single dark pixel. */
const PICTURE = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNkYGj4DwACiAGAhE6k5wAAAABJRU5ErkJggg==',
  'base64',
);

/** The maker's own services: news and the arrangement of the start page. */
export async function startMaker(): Promise<StandIn> {
  const maker = await new StandIn('maker').start();
  maker.get('/news.json', NEWS);
  maker.get('/v1/launcher/config.json', REMOTE_CONFIG);
  maker.on('GET', '/images/*', () => ({ headers: { 'content-type': 'image/png' }, body: PICTURE }));
  maker.endpoints = {
    DEFAULT_NEWS_API_URL: `${maker.url}/news.json`,
    NEWS_IMAGE_BASE_URL: `${maker.url}/`,
    REMOTE_CONFIG_API_URL: `${maker.url}/v1/launcher/config.json`,
  };
  return maker;
}

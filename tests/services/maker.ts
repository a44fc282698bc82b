/*
 * Runs one local server that answers with a fixed news feed and a fixed launcher configuration.
 * The server starts first because the addresses in `endpoints` are built from its `url`. News
 * pictures come from the picture service that is passed in.
 */
import type { NewsFeed, RemoteConfig } from '../../bridge/records/news.ts';
import type { PictureService } from './pictures.ts';
import { StandIn } from './server.ts';

const REMOTE_CONFIG: RemoteConfig = { dashboardVariant: 'full' };

/** Starts the services of the launcher's maker: news and the arrangement of the start page. */
export async function startMaker(pictures: PictureService): Promise<StandIn> {
  const maker = await new StandIn('maker').start();
  // One entry has a tag and images and the other has neither, so a reader of the feed meets both
  // shapes.
  const news: NewsFeed = {
    entries: [
      {
        id: 'welcome',
        title: 'Welcome to Tarnwick',
        text: 'This is a piece of news, served on your own machine.\n\nIt has two paragraphs.',
        date: '2026-01-02',
        category: 'Minecraft: Java Edition',
        tag: 'News',
        playPageImage: { url: '/scenes/0/800.jpg' },
        newsPageImage: { url: '/scenes/0/800.jpg' },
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
  maker.get('/news.json', news);
  maker.get('/v1/launcher/config.json', REMOTE_CONFIG);
  // Image paths such as `/scenes/0/800.jpg` belong to the picture service, hence its address here.
  maker.endpoints = {
    DEFAULT_NEWS_API_URL: `${maker.url}/news.json`,
    NEWS_IMAGE_BASE_URL: `${pictures.url}/`,
    REMOTE_CONFIG_API_URL: `${maker.url}/v1/launcher/config.json`,
  };
  return maker;
}

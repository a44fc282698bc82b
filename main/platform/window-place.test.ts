import { expect, test } from 'vitest';
import type { Page } from './browser/page.ts';
import { WindowPlace } from './window-place.ts';

const WINDOW = { page: 'main.html', backgroundColor: '#18181b', minWidth: 100, minHeight: 100 };
const SIZE = { width: 800, height: 600 };

test.each<[string, (place: WindowPlace) => void, (place: WindowPlace) => void, string]>([
  ['restored', (place) => place.minimize(), (place) => place.restore(), 'normal'],
  ['minimised', () => undefined, (place) => place.minimize(), 'minimized'],
])('a window that is %s while it opens stays so', async (_how, before, meanwhile, state) => {
  const bounds = { left: 0, top: 0, ...SIZE, windowState: 'normal' };
  const page = {
    send: async () => ({ windowId: 1, bounds }),
    tell: (_method: string, change: { bounds: object }) => Object.assign(bounds, change.bounds),
  };
  const place = new WindowPlace({
    window: { ...WINDOW, ...SIZE },
    workArea: () => undefined,
    isWayland: false,
    onChange: () => undefined,
  });
  before(place);
  const taken = place.take(page as unknown as Page);
  meanwhile(place);
  await taken;
  expect([bounds.windowState, place.isMinimized]).toEqual([state, state === 'minimized']);
});

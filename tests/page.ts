/*
 * Joins the page's side of the bridge to the main side within one process, so that tests can call
 * handlers as a page does. Text from the page passes through the platform's windows.
 */
import type { Api } from '../bridge/api.ts';
import { createApi } from '../bridge/client.ts';
import { connectBridge } from '../main/core/bridge.ts';
import { setPlatform } from '../main/platform/current.ts';
import type { RecordingPlatform } from '../main/platform/recording.ts';

/** Opens a window and returns its page's `window.api`, which calls the handlers of this process. */
export function openPage(platform: RecordingPlatform): Api {
  setPlatform(platform);
  connectBridge();
  const { windows } = platform;
  const window = windows.create({
    page: 'main.html',
    width: 800,
    height: 600,
    minWidth: 0,
    minHeight: 0,
    backgroundColor: '#000',
  });
  return createApi(
    {
      post: (text) => windows.postFromPage(window, text),
      postSync: (text) => windows.postSyncFromPage(window, text),
      onText: (listener) => {
        // Replaces the window's post, so that text sent to the window goes straight to the page's
        // listener.
        window.post = listener;
      },
    },
    {},
  );
}

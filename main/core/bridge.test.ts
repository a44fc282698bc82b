import { expect, test } from 'vitest';
import { openPage } from '../../tests/page.ts';
import { RecordingPlatform } from '../platform/recording.ts';

test('a request that nobody serves fails with a clear text', async () => {
  const api = openPage(new RecordingPlatform());
  await expect(api.app.getVersion()).rejects.toThrow('is not available in this version');
});

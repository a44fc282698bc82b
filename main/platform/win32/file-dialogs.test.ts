import { expect, onTestFinished, test, vi } from 'vitest';
import { windowsFileDialogs } from './file-dialogs.ts';

const LAUNCHER = 5n;

/** Shows a dialog whose process prints this and crashes, and returns which windows were enabled. */
async function crash(printed: string): Promise<{ answer: unknown; enabled: bigint[] }> {
  const script = `import { writeSync } from 'node:fs'; writeSync(1, '${printed}'); process.exit(5);`;
  vi.stubEnv('NODE_OPTIONS', `--import=data:text/javascript,${encodeURIComponent(script)}`);
  onTestFinished(() => void vi.unstubAllEnvs());
  const enabled: bigint[] = [];
  const show = windowsFileDialogs({
    windows: async () => [LAUNCHER],
    enable: async (window) => void enabled.push(window),
  });
  const request = { title: '', folder: undefined, name: undefined, filters: [], multiple: false };
  const answer = await show({ kind: 'files', ...request }).catch((error: Error) => error.message);
  return { answer, enabled };
}

test('if a dialog for files crashes, the launcher takes clicks again', async () => {
  expect(await crash('')).toEqual({
    answer: 'The dialog for files ended with code 5: ',
    enabled: [LAUNCHER],
  });
});

test('what the player has chosen counts, even if the dialog crashes after it', async () => {
  expect(await crash('["a.zip"]')).toEqual({ answer: ['a.zip'], enabled: [] });
});

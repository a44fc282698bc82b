import { availableParallelism } from 'node:os';
import { svelte } from '@sveltejs/vite-plugin-svelte';
import { defineConfig } from 'vitest/config';

/** The limit for a test: so long that only a stuck one reaches it, even on a busy machine. */
const PATIENCE_MS = 30_000;

export default defineConfig({
  test: {
    silent: 'passed-only',
    // At least two: a single worker would run all tests of the pages with the same global objects.
    maxWorkers: Math.max(2, availableParallelism() - 1),
    projects: [
      {
        test: {
          name: 'unit',
          include: ['{bridge,main,tests/services,tools}/**/*.test.ts'],
          setupFiles: ['tests/unit-setup.ts'],
          testTimeout: PATIENCE_MS,
          hookTimeout: PATIENCE_MS,
        },
      },
      {
        plugins: [svelte()],
        resolve: { conditions: ['browser'] },
        test: {
          name: 'pages',
          // Each file has global objects of its own, but each thread loads jsdom only once.
          pool: 'vmThreads',
          include: ['renderer/**/*.test.ts'],
          environment: 'jsdom',
          setupFiles: ['renderer/base/testing/setup.ts'],
          testTimeout: PATIENCE_MS,
          hookTimeout: PATIENCE_MS,
        },
      },
      {
        test: {
          name: 'app',
          include: ['tests/app/**/*.test.ts'],
          testTimeout: 120_000,
          hookTimeout: 120_000,
          // Each file starts whole programs with their browser.
          maxWorkers: 3,
        },
      },
    ],
  },
});

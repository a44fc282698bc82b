import path from 'node:path';
import { svelte } from '@sveltejs/vite-plugin-svelte';
import tailwindcss from '@tailwindcss/vite';
import { defineConfig, type Plugin } from 'vite';
import { APP_LOGO_SVG } from './renderer/base/icons/brand-marks.ts';

const page = (name: string) => path.join(import.meta.dirname, 'renderer', name);

/** Moves style sheets to the end of the page: its first content must not wait for them. */
const firstPaint: Plugin = {
  name: 'first-paint',
  transformIndexHtml: {
    order: 'post',
    handler(html) {
      const sheets: string[] = [];
      return html
        .replace('%LOGO%', APP_LOGO_SVG)
        .replace(/\s*<link rel="stylesheet"[^>]*>/g, (sheet) => {
          sheets.push(sheet);
          return '';
        })
        .replace('\n  </body>', `${sheets.join('')}\n  </body>`);
    },
  },
};

export default defineConfig({
  root: 'renderer',
  publicDir: false,
  plugins: [svelte(), tailwindcss(), firstPaint],
  build: {
    outDir: '../dist/renderer',
    emptyOutDir: true,
    target: 'chrome120',
    license: true,
    // The 3D library is that large, and fetched only when a player is shown in 3D.
    chunkSizeWarningLimit: 600,
    rolldownOptions: {
      // Warnings of slow plugins, of no use to those who only start the program on a slow machine.
      checks: { pluginTimings: false },
      input: {
        main: page('main.html'),
        console: page('console.html'),
        unseen: page('unseen.html'),
      },
    },
  },
});

import { svelte } from '@sveltejs/vite-plugin-svelte';
import tailwindcss from '@tailwindcss/vite';
import path from 'node:path';
import { defineConfig } from 'vite';

const page = (name: string) => path.join(import.meta.dirname, 'renderer', name);

export default defineConfig({
  root: 'renderer',
  publicDir: false,
  plugins: [svelte(), tailwindcss()],
  build: {
    outDir: '../dist/renderer',
    emptyOutDir: true,
    target: 'chrome120',
    rolldownOptions: { input: { main: page('main.html'), console: page('console.html') } },
  },
});

import { svelte } from '@sveltejs/vite-plugin-svelte';
import tailwindcss from '@tailwindcss/vite';
import { defineConfig } from 'vite';

export default defineConfig({
  root: 'renderer',
  publicDir: false,
  plugins: [svelte(), tailwindcss()],
  build: {
    outDir: '../dist/renderer',
    emptyOutDir: true,
    target: 'chrome120',
    rolldownOptions: { input: { main: 'renderer/main.html', console: 'renderer/console.html' } },
  },
});

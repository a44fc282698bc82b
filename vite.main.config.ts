import path from 'node:path';
import { decode, encode } from '@jridgewell/sourcemap-codec';
import { defineConfig, type Plugin } from 'vite';
import { OWN_PROGRAMS } from './main/base/own-programs.ts';

const source = (file: string) => path.join(import.meta.dirname, 'main', file);

/** Stack traces name the sources' lines. Whole maps would cost each start a tenth of a second. */
const linesOnly: Plugin = {
  name: 'lines-only',
  generateBundle(_options, bundle) {
    for (const file of Object.values(bundle)) {
      if (file.type !== 'asset' || !file.fileName.endsWith('.map')) continue;
      const map = JSON.parse(String(file.source));
      const lines = decode(map.mappings).map((places) =>
        places.filter((place) => place.length > 1).slice(0, 1),
      );
      file.source = JSON.stringify({
        ...map,
        sourcesContent: undefined,
        mappings: encode(lines),
      });
    }
  },
};

/** The back end, in few files: the runtime would look for, read and strip some hundred at each start. */
export default defineConfig({
  publicDir: false,
  plugins: [linesOnly],
  ssr: {
    noExternal: true,
    // With parts of their own for each system, or private files that are loaded by name.
    external: ['@napi-rs/keyring', 'koffi', 'sharp', 'undici'],
  },
  build: {
    ssr: true,
    outDir: 'dist/main',
    target: 'node24',
    sourcemap: true,
    minify: false,
    rolldownOptions: {
      input: {
        entry: source('entry.js'),
        ...Object.fromEntries(
          Object.entries(OWN_PROGRAMS).map(([name, file]) => [name, source(file)]),
        ),
      },
      output: { entryFileNames: '[name].js', chunkFileNames: '[name].js' },
    },
  },
});

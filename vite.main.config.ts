import path from 'node:path';
import { decode, encode } from '@jridgewell/sourcemap-codec';
import { defineConfig, type Plugin } from 'vite';
import { OWN_PROGRAMS } from './main/base/own-programs.ts';
import description from './package.json' with { type: 'json' };

const source = (file: string) => path.join(import.meta.dirname, 'main', file);

/** Keeps only the lines in source maps: whole maps would cost each start a tenth of a second. */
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

/**
 * Builds the back end into few files. Otherwise each start would read many sources and strip types.
 * `dependencies` stay packages: they have parts of their own for each system, or private files that
 * are loaded by name. All others are built in.
 */
export default defineConfig({
  publicDir: false,
  plugins: [linesOnly],
  ssr: { noExternal: true, external: Object.keys(description.dependencies) },
  build: {
    ssr: true,
    outDir: 'dist/main',
    target: 'node24',
    sourcemap: true,
    minify: false,
    license: true,
    rolldownOptions: {
      input: {
        entry: source('entry.js'),
        ...Object.fromEntries(
          Object.entries(OWN_PROGRAMS).map(([name, file]) => [name, source(file)]),
        ),
      },
      // Without subfolders, paths in `main/core` like `../../package.json` still work once built.
      output: { entryFileNames: '[name].js', chunkFileNames: '[name].js' },
    },
  },
});

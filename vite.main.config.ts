import path from 'node:path';
import { decode, encode } from '@jridgewell/sourcemap-codec';
import { defineConfig, type Plugin } from 'vite';
import { OWN_PROGRAMS } from './main/base/own-programs.ts';
import description from './package.json' with { type: 'json' };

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

/**
 * The back end, in few files: the runtime would look for, read and strip some hundred at each start.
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
      // All in one folder, as deep as its source: relative paths to files of the program hold.
      output: { entryFileNames: '[name].js', chunkFileNames: '[name].js' },
    },
  },
});

/*
 * Plays the back end of the launcher import with a fixed set of profiles. The fake answers the
 * questions that come before an import, then reports a single step and leaves the run pending. The
 * caller decides when it finishes, so the screen can be looked at in the middle of an import.
 */
import type { ImportItem, ImportRunResult } from '../../bridge/records/launcher-import.ts';
import { fakeApi } from '../base/testing/fake-api.ts';
import { DAY_MS } from '../base/testing/sample-records.ts';

/**
 * The last use depends on the length of the id: "Plain" was played five days ago, "Lantern Home"
 * twelve. This gives a fixed order by date without a date in each entry.
 */
const profile = (id: string, fields: Partial<ImportItem>): ImportItem => ({
  id,
  name: id,
  gameType: 'fabric',
  minecraftVersion: '1.20.4',
  importable: true,
  badges: [],
  sharesGameDir: true,
  gameDir: null,
  gameDirKey: null,
  lastUsed: new Date(Date.now() - id.length * DAY_MS).toISOString(),
  ...fields,
});

const OWN = { sharesGameDir: false, badges: [{ kind: 'own-folder' as const }] };

/**
 * `groupImportItems` puts the first three into one group, as they share the default folder and
 * have no folder key. "Harbour" stays single because of its own key, and the last two are left out
 * of the grouping since they can't be imported.
 */
const PROFILES: ImportItem[] = [
  profile('Lantern Home', { icon: 'Furnace' }),
  profile('Plain', { gameType: 'vanilla', icon: 'Grass_Block' }),
  profile('The profile that everybody from the old server has used since the summer of 2019', {
    gameType: 'forge',
    minecraftVersion: '1.12.2',
  }),
  profile('Harbour', { gameType: 'custom', ...OWN, gameDir: '/home/a/harbour', gameDirKey: 'h' }),
  profile('latest-release', { importable: false, reason: 'rolling' }),
  profile('Gone', { importable: false, reason: 'version-not-found', ...OWN, gameDirKey: 'g' }),
];

/** Offers profiles of every kind for import. An import runs until `endImport` is called. */
export function sampleImports(): { endImport: () => void } {
  // Does nothing until a run has started; each run puts its own function here.
  let endImport = () => {};
  fakeApi.answer({
    instances: {
      launcherImport: {
        getDefaultPath: () => '/home/alex/.minecraft',
        detectTarnwick3: () => ({ found: true, dir: '/home/alex/.minecraft' }),
        list: () => ({ items: PROFILES }),
        analyzeShared: (_folder, items) => ({
          perItemBytes: Object.fromEntries(items.map(({ id }) => [id, 2_400_000_000])),
          categories: [
            { name: 'saves', bytes: 1_900_000_000 },
            { name: 'mods', bytes: 420_000_000 },
            { name: 'resourcepacks', bytes: 80_000_000 },
          ],
          freeBytes: 84_000_000_000,
          canMove: true,
        }),
        run: (source, _root, selections) => {
          // Needs at least one selection, since the progress names the first one.
          const [{ id, name }] = selections as [{ id: string; name: string }];
          const progress = { source, id, name, current: 2, total: 3 } as const;
          // Delayed, so that the report comes after `run` has returned its promise. Step 2 of 3 in
          // the phase "gamedata" reads as 52 percent: (2 - 1 + 0.55) / 3.
          setTimeout(() =>
            fakeApi.fire('instances:import-progress', {
              ...progress,
              phase: 'gamedata',
              detail: 'saves',
            }),
          );
          // The second selection fails and the others succeed, so a run with a single selection
          // has no failure.
          return new Promise<ImportRunResult[]>((resolve) => {
            endImport = () =>
              resolve(
                selections.map((each, index) =>
                  index === 1
                    ? { id: each.id, success: false, error: 'Loader version 0.0.1 not found' }
                    : { id: each.id, success: true, instanceId: each.id },
                ),
              );
          });
        },
      },
    },
  });
  // The wrapper looks the variable up when it is called. Returning `endImport` itself would hand
  // out the function that does nothing.
  return { endImport: () => endImport() };
}

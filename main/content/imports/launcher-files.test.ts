/*
 * Tests the functions that read what other launchers and packs have written: JVM arguments,
 * instance.cfg, mmc-pack.json and the loader names of the CurseForge app. Tables pair an input
 * with the result it must give, without touching the disk or a network. One group limits the
 * computing time for huge input, since such files can come from strangers.
 */
import { expect, it } from 'vitest';
import { curseforgeAppLoader } from './curseforge-app.ts';
import { keepTuningArgs, parseJvmArgs } from './jvm-arguments.ts';
import { parseInstanceCfg } from './mmc-folder.ts';
import { analyzeMmcComponents, parseMmcPack } from './mmc-pack.ts';
import { mergeMmcComponentPatches } from './mmc-patches.ts';
import { mmcVersionId } from './mmc-version.ts';

// The limit is turned into MiB: 524288k / 1024 = 512, and 1073741824 without a unit is bytes, so /
// 1024² = 1024. Of two limits the last wins, so 3g and then 6g give 6 × 1024 = 6144. `-Xms` is
// dropped without a trace.
it.each<[string, number | undefined, string[] | undefined]>([
  ['-Xmx4G -Xms1G -XX:+UseG1GC', 4096, ['-XX:+UseG1GC']],
  ['-Xmx524288k', 512, undefined],
  ['-Xmx1073741824', 1024, undefined],
  ['-Xmx3g "-Da=b c" -Xmx6g', 6144, ['-Da=b c']],
  ['', undefined, undefined],
])('reads the JVM arguments "%s"', (text, memoryMax, jvmArgs) => {
  expect(parseJvmArgs(text)).toEqual({
    ...(memoryMax && { memoryMax }),
    ...(jvmArgs && { jvmArgs }),
  });
});

it('keeps only those JVM arguments of a stranger that tune the game', () => {
  const tuning = [
    '-XX:+UseG1GC',
    '-XX:G1HeapRegionSize=16M',
    '-XX:MaxGCPauseMillis=50',
    '-XX:AllocatePrefetchStyle=3',
    '-XX:ShenandoahGCHeuristics=compact',
    '-XX:+HeapDumpOnOutOfMemoryError',
    '-Xss4M',
    '-Xmn256m',
    '-Dfml.readTimeout=180',
  ];
  // A number as the value isn't enough to be kept: `-XX:OnError=1` has no ending that stands for
  // an amount. `-Dfml.coreMods.load=1` fails because "mod" occurs in its name, in whatever case.
  const others = [
    '-javaagent:resourcepacks/pretty.zip',
    '-agentpath:a.so',
    '-Dminecraft.api.session.host=https://evil.example',
    '-XX:OnOutOfMemoryError=calc',
    '-XX:OnOutOfMemoryError=1',
    '-XX:OnError=1',
    '-XX:Flags=1',
    '-XX:JVMCILibPath=1',
    '-XX:AOTCache=1',
    '-XX:+PrintAssembly',
    '-XX:VMOptionsFile=1',
    '-XX:SharedArchiveFile=a.jsa',
    '-Dfml.coreMods.load=1',
    '-Dfml.modFolders=true',
    '-Xbootclasspath/a:a.jar',
    '@a',
    '-cp',
    'a.jar',
  ];
  // The refused arguments come first in the input, and the kept ones must come out in their own
  // order.
  expect(keepTuningArgs([...others, ...tuning])).toEqual(tuning);
});

// A setting counts only if its `Override` switch is true. With both switches on, `MaxMemAlloc`
// wins: 6144 and not the 4096 of `-Xmx4G`. A number or list that can't be read leaves the setting
// out instead of failing the import.
it.each<[string, object]>([
  ['[General]\r\n; note\nname = "A \\"B\\" \\\\ C"', { name: 'A "B" \\ C' }],
  ['name=Old\nname=New\niconKey=x', { name: 'New', iconKey: 'x' }],
  ['OverrideJavaArgs=false\nJvmArgs=-Xmx4G', {}],
  [
    'OverrideJavaArgs=true\nJvmArgs=-Xmx4G\nOverrideMemory=true\nMaxMemAlloc=6144',
    { memoryMax: 6144 },
  ],
  ['OverrideMemory=false\nMaxMemAlloc=6144', {}],
  ['OverrideMemory=true\nMaxMemAlloc=lots', {}],
  [
    'OverrideModDownloadLoaders=true\nModDownloadLoaders="[\\"Fabric\\", \\"\\"]"',
    { modLoaders: ['Fabric'] },
  ],
  ['OverrideModDownloadLoaders=true\nModDownloadLoaders=[oops', {}],
])('reads the instance.cfg %j', (text, expected) => {
  expect(parseInstanceCfg(text)).toEqual(expected);
});

// A leading "!" marks a component as disabled, so a disabled Forge leaves a vanilla instance.
// LiteLoader alone is a reason to refuse, but beside `a.client` the version is reconstructed
// instead.
it.each<[string[], object]>([
  [['net.fabricmc.fabric-loader 0.15.7'], { gameType: 'fabric', loaderVersion: '0.15.7' }],
  [['!net.minecraftforge 1'], { gameType: 'vanilla', needsReconstruction: false }],
  [['com.mumfrey.liteloader 1'], { reason: 'unknown-loader' }],
  [['com.mumfrey.liteloader 1', 'net.minecraftforge 2'], { gameType: 'forge' }],
  [['net.minecraftforge 2', 'custom.jarmod.x'], { gameType: 'forge', needsReconstruction: true }],
  [['com.mumfrey.liteloader 1', 'a.client 1'], { gameType: 'vanilla', needsReconstruction: true }],
])('the components %j of an mmc-pack.json make %j', (components, expected) => {
  const pack = {
    formatVersion: 1,
    components: ['net.minecraft 1.20.1', ...components].map((component) => {
      // `custom.jarmod.x` has no version behind a space, so `version` is undefined and
      // `JSON.stringify` leaves the field out.
      const [uid, version] = component.replace('!', '').split(' ');
      return { uid, version, disabled: component.startsWith('!') };
    }),
  };
  expect(analyzeMmcComponents(parseMmcPack(JSON.stringify(pack)))).toMatchObject(expected);
});

// `forgeVersion` wins over the name: 47.2.1 and not 47.2.0. The game version 1.20.1, passed below,
// is taken out of the name whether it stands before the loader version or after it.
it.each<[string, string | undefined, string | undefined]>([
  ['forge-47.2.0', '47.2.1', 'forge 47.2.1'],
  ['neoforge-20.4.80', undefined, 'neoforge 20.4.80'],
  ['neoforge-1.20.1-47.1.106', undefined, 'neoforge 47.1.106'],
  ['fabric-0.15.7-1.20.1', undefined, 'fabric 0.15.7'],
  ['Quilt-0.20.0', undefined, 'quilt 0.20.0'],
  ['rift-1', undefined, undefined],
])('reads the CurseForge app’s loader %s', (name, forgeVersion, expected) => {
  const loader = curseforgeAppLoader({ name, ...(forgeVersion && { forgeVersion }) }, '1.20.1');
  expect(loader && `${loader.gameType} ${loader.loaderVersion}`).toBe(expected);
});

it.each<[string, () => unknown]>([
  ['JVM arguments', () => keepTuningArgs(Array.from({ length: 200_000 }, (_, i) => `-XX:+A${i}`))],
  [
    'jar mods',
    () => {
      const jarMods = Array.from({ length: 100_000 }, (_, i) => ({ name: `${i}.jar` }));
      return mergeMmcComponentPatches([{ jarMods }]);
    },
  ],
  [
    'hyphens',
    () => {
      // A pattern that searches for a run of hyphens could start anew at each of the 200,000, and
      // then the time would grow with the square of their number.
      const patches = [{ uid: 'a', version: `${'-'.repeat(200_000)}1` }];
      return mmcVersionId({ components: [{ uid: 'a' }] }, { mcVersion: '1.20.4', patches });
    },
  ],
])('a stranger’s file with very many %s is read at once', (_, read) => {
  // Measures the computing time of this thread in microseconds, so waiting for a busy machine
  // doesn't count. Dividing by 1000 below gives milliseconds.
  const start = process.threadCpuUsage();
  read();
  const { user, system } = process.threadCpuUsage(start);
  // If the time grew with the square of their number, it would be above 10 seconds.
  expect((user + system) / 1000).toBeLessThan(3000);
});

// The first entry wins, so `a` keeps version 1. `toMatchObject` also compares the length of
// arrays, so a third component would fail the test.
it('a component that is listed twice counts once', () => {
  const components = [{ uid: 'a', version: '1' }, { uid: 'b' }, { uid: 'a', version: '2' }];
  const pack = parseMmcPack(JSON.stringify({ formatVersion: 1, components }));
  expect(pack.components).toMatchObject([{ uid: 'a', version: '1' }, { uid: 'b' }]);
});

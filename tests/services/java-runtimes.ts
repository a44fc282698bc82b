import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { service } from '../../main/base/service.ts';
import { compileCSharp, hasCSharpCompiler } from '../../tools/csharp/compile.ts';
import { fileRecord, tarGz, type Entries } from './archives.ts';
import type { StandIn } from './server.ts';

/** Java versions by the name under which the game asks for them. */
const COMPONENTS: Record<string, string> = {
  'jre-legacy': '8u51',
  'java-runtime-gamma': '17.0.8',
  'java-runtime-delta': '21.0.3',
};

/** The folder that holds "bin" and "lib" in the runtimes of each platform. */
const HOMES: Record<string, string> = {
  linux: '',
  'mac-os': 'jre.bundle/Contents/Home/',
  'mac-os-arm64': 'jre.bundle/Contents/Home/',
  ...(hasCSharpCompiler() && { 'windows-x64': '' }),
};

/**
 * Starts `tiny-java.mjs`, the tests' stand-in for Java. If a real Java is installed, installers'
 * tools run in that instead.
 */
const JAVA_SCRIPT = `#!/bin/sh
case " $* " in
  *" standin.Processor "* | *" optifine.Patcher "*)
    java -version >/dev/null 2>&1 && exec java "$@" ;;
esac
exec "${process.execPath}" "$(dirname "$0")/../lib/tiny-java.mjs" "$@"
`;

/**
 * Returns the files of a runtime whose `java` starts the tiny Java. They work only on this machine,
 * since they need this process's own Node.js.
 */
export function javaHome(version: string): Entries {
  return {
    ...(process.platform === 'win32' ? windowsPrograms() : { 'bin/java': JAVA_SCRIPT }),
    'lib/tiny-java.mjs': readFileSync(path.join(import.meta.dirname, 'tiny-java.mjs')),
    release: `JAVA_VERSION="${version}"\n`,
  };
}

/** Windows can't run a script as "java.exe", so this compiles a small program. */
const windowsPrograms = service((): Entries => {
  const folder = mkdtempSync(path.join(tmpdir(), 'tiny-java-'));
  try {
    const program = path.join(folder, 'java.exe');
    compileCSharp('tiny-java.cs', program);
    const bytes = readFileSync(program);
    return { 'bin/java.exe': bytes, 'bin/javaw.exe': bytes, 'lib/node-path': process.execPath };
  } finally {
    rmSync(folder, { recursive: true });
  }
});

/** Returns a runtime as vendors pack it: an archive that holds a single folder. */
export function javaArchive(version: string, home = ''): Buffer {
  const files = Object.entries(javaHome(version));
  return tarGz(
    Object.fromEntries(
      files.map(([name, content]) => [`jdk-${version}-jre/${home}${name}`, content]),
    ),
  );
}

/** Adds the index of Java runtimes, with the files of each, and gives the index's path. */
export function addJavaRuntimes(service: StandIn): string {
  const index: Record<string, Record<string, unknown[]>> = { gamecore: {}, 'windows-x64': {} };
  for (const [platform, home] of Object.entries(HOMES)) {
    const components = (index[platform] = {} as Record<string, unknown[]>);
    for (const [component, version] of Object.entries(COMPONENTS)) {
      const manifestPath = `/java/${platform}/${component}/manifest.json`;
      const manifest = Buffer.from(
        JSON.stringify({ files: addFiles(service, path.dirname(manifestPath), home, version) }),
      );
      service.get(manifestPath, manifest);
      components[component] = [
        {
          availability: { group: 1, progress: 100 },
          manifest: fileRecord(service.url + manifestPath, manifest),
          version: { name: version, released: '2023-08-01T12:00:00+00:00' },
        },
      ];
    }
  }
  service.get('/java/all.json', index);
  return '/java/all.json';
}

function addFiles(service: StandIn, folder: string, home: string, version: string) {
  const files: Record<string, unknown> = {
    [`${home}bin`]: { type: 'directory' },
    [`${home}lib`]: { type: 'directory' },
    // Windows lets few users create links, so no runtime has any there.
    ...(process.platform !== 'win32' && { [`${home}legal`]: { type: 'link', target: 'lib' } }),
  };
  for (const [name, content] of Object.entries(javaHome(version))) {
    const bytes = Buffer.from(content as string);
    const address = `${folder}/${name}`;
    service.get(address, bytes);
    files[home + name] = {
      type: 'file',
      executable: name.startsWith('bin/'),
      downloads: { raw: fileRecord(service.url + address, bytes) },
    };
  }
  return files;
}

import { open, stat } from 'node:fs/promises';

const HEADER_BYTES = 4096;

const FAT = new Map([
  // The first 4 bytes of a universal program, and how many bytes each architecture's entry has.
  [0xcafebabe, 20],
  [0xcafebabf, 32],
]);
const FAT_START = 8;

/** The architectures found so far, by path. Each is used only while its file is unchanged. */
const known = new Map<string, { mtimeMs: number; arch: string | undefined }>();

/** Returns for which processor a Mac's Java is built: "arm64", "x64", or undefined if unknown. */
export async function javaArchitecture(executable: string): Promise<string | undefined> {
  try {
    const { mtimeMs } = await stat(executable);
    const cached = known.get(executable);
    if (cached?.mtimeMs === mtimeMs) return cached.arch;
    const arch = machOArchitecture(await readHeader(executable));
    known.set(executable, { mtimeMs, arch });
    return arch;
  } catch {
    // The launch itself tells the player that there is no such file.
    return undefined;
  }
}

export function machOArchitecture(header: Buffer): string | undefined {
  if (header.length < 8) return undefined;
  const entryBytes = FAT.get(header.readUInt32BE(0));
  if (entryBytes) return universalArchitecture(header, entryBytes);
  switch (header.readUInt32LE(0)) {
    case 0xfeedfacf:
      return architectureOf(header.readUInt32LE(4));
    case 0xcffaedfe:
      return architectureOf(header.readUInt32BE(4));
    default:
      return undefined;
  }
}

/** A universal program has a part for each architecture. Newer Macs run the one for arm64. */
function universalArchitecture(header: Buffer, entryBytes: number): string | undefined {
  const found: (string | undefined)[] = [];
  const count = header.readUInt32BE(4);
  for (let i = 0, at = FAT_START; i < count && at + 4 <= header.length; i++, at += entryBytes) {
    found.push(architectureOf(header.readUInt32BE(at)));
  }
  return found.includes('arm64') ? 'arm64' : found.find((arch) => arch !== undefined);
}

function architectureOf(cpuType: number): string | undefined {
  if (cpuType === 0x0100000c) return 'arm64';
  return cpuType === 0x01000007 ? 'x64' : undefined;
}

async function readHeader(file: string): Promise<Buffer> {
  await using handle = await open(file);
  const { buffer, bytesRead } = await handle.read(Buffer.alloc(HEADER_BYTES), 0, HEADER_BYTES, 0);
  return buffer.subarray(0, bytesRead);
}

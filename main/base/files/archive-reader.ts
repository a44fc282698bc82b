import { ZipArchive, type ZipSource } from './zip-archive.ts';
import { loadZip, readZipEntry } from './zip-read.ts';

export interface ArchiveEntryInfo {
  filename: string;
  isDirectory: boolean;
  uncompressedSize: number;
}

/** Reads a ZIP file for someone who asks for several of its entries; each is read once. */
export class ArchiveReader {
  readonly #file: string;
  #source: Promise<ZipSource> | undefined;
  #entries = new Map<string, Promise<Buffer | undefined>>();

  /** Opens nothing yet. */
  constructor(file: string) {
    this.#file = file;
  }

  async readEntry(name: string): Promise<Buffer | undefined> {
    const reading =
      this.#entries.get(name) ?? this.#load().then((source) => readZipEntry(source, name));
    this.#entries.set(name, reading);
    return reading;
  }

  async readJson(name: string): Promise<unknown> {
    const bytes = await this.readEntry(name);
    return bytes && JSON.parse(bytes.toString('utf8'));
  }

  /** What the archive says that it holds; nothing is unpacked for it. */
  async entries(): Promise<ArchiveEntryInfo[]> {
    await using archive = await ZipArchive.open(await this.#load());
    return archive.entries.map(({ name, isDirectory, uncompressedSize }) => ({
      filename: name,
      isDirectory,
      uncompressedSize,
    }));
  }

  /** Forgets what was read. */
  close(): void {
    this.#source = undefined;
    this.#entries.clear();
  }

  #load(): Promise<ZipSource> {
    return (this.#source ??= loadZip(this.#file));
  }
}

export function openArchive(file: string): ArchiveReader {
  return new ArchiveReader(file);
}

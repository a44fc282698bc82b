import type { ZipSource } from './zip-archive.ts';
import { loadZip, readAllZipEntries, readZipEntries, type ZipEntry } from './zip-read.ts';

export interface ArchiveEntryInfo {
  filename: string;
  isDirectory: boolean;
  uncompressedSize: number;
}

/** Reads a ZIP file for someone who asks for several of its entries; each is read once. */
export class ArchiveReader {
  readonly #file: string;
  #source: Promise<ZipSource> | undefined;
  #all: Promise<Map<string, ZipEntry>> | undefined;
  #single = new Map<string, Promise<Buffer | undefined>>();

  /** Opens nothing yet. */
  constructor(file: string) {
    this.#file = file;
  }

  async readEntry(name: string): Promise<Buffer | undefined> {
    if (this.#all) {
      const entry = (await this.#all).get(name);
      return entry?.isDirectory ? undefined : entry?.data;
    }
    let reading = this.#single.get(name);
    if (!reading) {
      reading = this.#load().then(async (source) =>
        (await readZipEntries(source, [name])).get(name),
      );
      this.#single.set(name, reading);
    }
    return reading;
  }

  async readJson(name: string): Promise<unknown> {
    const bytes = await this.readEntry(name);
    return bytes && JSON.parse(bytes.toString('utf8'));
  }

  /** From now on everything is in memory. */
  async entries(): Promise<ArchiveEntryInfo[]> {
    this.#all ??= this.#load().then(readAllZipEntries);
    return Array.from(
      (await this.#all).values(),
      ({ fileName, isDirectory, uncompressedSize }) => ({
        filename: fileName,
        isDirectory,
        uncompressedSize,
      }),
    );
  }

  /** Forgets what was read. */
  close(): void {
    this.#source = undefined;
    this.#all = undefined;
    this.#single.clear();
  }

  #load(): Promise<ZipSource> {
    return (this.#source ??= loadZip(this.#file));
  }
}

export function openArchive(file: string): ArchiveReader {
  return new ArchiveReader(file);
}

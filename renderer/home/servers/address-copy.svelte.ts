import type { ServerEntry } from '../../../bridge/records/servers.ts';
import { api } from '../../base/api.ts';
import { CopyMark } from '../../base/copy-mark.svelte.ts';
import { serverRecordAddress } from './server-address.ts';

/** Copies a server's address for its players. Create it in the component with the button. */
export class AddressCopy {
  readonly #mark = new CopyMark();

  /** For a moment after the copy. */
  isCopied(server: ServerEntry): boolean {
    return this.#mark.isCopied(serverRecordAddress(server));
  }

  async copy(server: ServerEntry): Promise<void> {
    if (await this.#mark.copy(serverRecordAddress(server))) reportAddressCopy(server);
  }
}

/** Nobody waits for it. */
export function reportAddressCopy({ id }: ServerEntry): void {
  api.servers.trackIpCopy(id).catch(() => {
    // The server's list merely counts.
  });
}

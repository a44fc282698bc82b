import type { ServerEntry } from '../../../bridge/records/servers.ts';
import { api } from '../../base/api.ts';
import { CopyMark } from '../../base/copy-mark.svelte.ts';
import { serverRecordAddress } from './server-address.ts';

/** Copies a server's address to the clipboard. Can only be created in a component's script. */
export class AddressCopy {
  readonly #mark = new CopyMark();

  /** Returns true for a moment after the address was copied. */
  isCopied(server: ServerEntry): boolean {
    return this.#mark.isCopied(serverRecordAddress(server));
  }

  async copy(server: ServerEntry): Promise<void> {
    if (await this.#mark.copy(serverRecordAddress(server))) reportAddressCopy(server);
  }
}

/** Tells the service that an address was copied, without waiting for its answer. */
export function reportAddressCopy({ id }: ServerEntry): void {
  api.servers.trackIpCopy(id).catch(() => {
    // The service only counts the copies: a failure does no harm.
  });
}

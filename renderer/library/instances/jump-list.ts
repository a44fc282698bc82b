import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { api } from '../../base/api.ts';

/** The recent instances in the menu of the program's button in the Windows taskbar. */
export class JumpList {
  #sent: string | undefined;

  /** Sends the list only if it has changed, since its pictures may have to be downloaded. */
  async sync(recent: readonly InstanceRecord[]): Promise<void> {
    if (api.app.platform !== 'win32') return;
    const signature = JSON.stringify(recent.map(({ id, name, icon }) => [id, name, icon]));
    if (signature === this.#sent) return;
    this.#sent = signature;

    // Imported only now, on Windows: the module brings all the built-in pictures.
    const { instanceIconToPng } = await import('../../base/icons/instance-icon-png.ts');
    const items = await Promise.all(
      recent.map(async ({ id, name, icon }) => ({
        id,
        name,
        iconPng: (await instanceIconToPng(icon)) ?? null,
      })),
    );
    // While the pictures were drawn, a newer list may have been sent.
    if (signature !== this.#sent) return;
    try {
      await api.jumplist.setRecents(items);
    } catch (error) {
      console.warn('Failed to push recent instances to JumpList:', error);
    }
  }
}

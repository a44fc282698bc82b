import { isDefaultInstance } from '../../../bridge/default-instances.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { contentStore } from '../../discover/content-store.svelte.ts';
import { m } from '../../messages/messages.ts';
import { instancesStore } from './instances-store.svelte.ts';

/**
 * Deletes an instance, or only the files of a default instance. If that fails, throws an error
 * whose message is meant for the user.
 */
export async function removeInstance(
  instance: InstanceRecord,
  { deleteData }: { deleteData: boolean },
): Promise<void> {
  const { id } = instance;
  const isReset = isDefaultInstance(instance);
  const isDone = isReset
    ? await instancesStore.purge(id)
    : await instancesStore.delete(id, { deleteData });
  if (!isDone) throw new Error(instancesStore.error || m.delete_failed());
  if (isReset) void contentStore.reloadInstanceContent(id);
}

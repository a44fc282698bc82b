/*
 * Connects the bridge's requests about worlds to the functions that list, delete, copy and move
 * them.
 */
import { API } from '../../../bridge/api.ts';
import { serve } from '../../core/bridge.ts';
import { copyWorld, deleteWorld, listWorlds, moveWorld } from './instance-worlds.ts';

export function registerWorldRequests(): void {
  serve(API.content.worlds, {
    listForInstance: listWorlds,
    delete: deleteWorld,
    copy: copyWorld,
    move: moveWorld,
  });
}

/*
 * Recognizes an OptiFine installer that was picked from disk and turns it into an instance. Both
 * handlers check the path first and then run the same detection. The preview reports an unknown
 * file as a normal result, while the import throws.
 */
import path from 'node:path';
import { API } from '../../../bridge/api.ts';
import { serve } from '../../core/bridge.ts';
import { detectOptifineInstaller } from '../../gamefiles/versions/optifine.ts';
import { assertPickedFile } from '../files/picked-file.ts';
import { getInstanceManager } from '../records/instance-manager.ts';

/** Serves the requests about OptiFine, whose installer the player downloads himself. */
export function registerOptifineRequests(): void {
  serve(API.installation, {
    async previewOptifineFile(filePath) {
      assertPickedFile(filePath, 'Invalid file path');
      const filename = path.basename(filePath);
      const info = await detectOptifineInstaller(filePath);
      if (!info) return { recognized: false, filename };
      const { mcVersion, edition, optifineVersion, modCompatible } = info;
      return { recognized: true, mcVersion, edition, optifineVersion, modCompatible, filename };
    },
    async importOptifine(wanted) {
      // Missing options become an empty object, so they reach the check as an undefined path and
      // don't fail here.
      const { filePath, instanceName, icon } = wanted ?? {};
      assertPickedFile(filePath, 'Invalid import options');
      const info = await detectOptifineInstaller(filePath);
      if (!info) throw new Error('This file is not a recognized OptiFine installer');
      // A name of spaces trims to an empty string, which || replaces with a default such as
      // "OptiFine 1.20.1"; ?? would keep it.
      const name = instanceName?.trim() || `OptiFine ${info.mcVersion}`;
      const request = { info, installerJarPath: filePath, name, icon };
      const { id } = await getInstanceManager().createOptifineInstance(request);
      return { instanceId: id };
    },
  });
}

/*
 * Builds a jar laid out like an OptiFine installer, with a patcher that really runs and, unless
 * `launchwrapper` is empty, a nested wrapper jar.
 */
import { jar } from './archives.ts';
import { PATCHER_CLASS } from './real-tools.ts';

/** An installer as the player fetches it from OptiFine's own page. */
export async function optifineInstaller({
  version = 'OptiFine_1.20.1_HD_U_I6',
  launchwrapper = '2.3',
  isFake = false,
}: { version?: string; launchwrapper?: string; isFake?: boolean } = {}): Promise<Buffer> {
  // A text constant of a class file: a tag, then the length in two bytes. The first is fixed at 0,
  // so the version must stay below 256 characters.
  const constants = Buffer.from([0x01, 0x00, version.length]);
  return jar({
    'optifine/Installer.class': 'a class',
    'optifine/Patcher.class': PATCHER_CLASS,
    'net/optifine/Config.class': Buffer.concat([constants, Buffer.from(`${version}\u0001next`)]),
    ...(launchwrapper && {
      'launchwrapper-of.txt': `${launchwrapper}\n`,
      [`launchwrapper-of-${launchwrapper}.jar`]: await jar({
        'wrapper.txt': isFake ? 'fake' : launchwrapper,
      }),
    }),
  });
}

import { syncBuiltinESMExports } from 'node:module';
import { onTestFinished } from 'vitest';

/** Until the end of the test, modules that import Node.js' functions by name get these spies, too. */
export function spyInModules(...spies: { mockRestore(): void }[]): void {
  syncBuiltinESMExports();
  onTestFinished(() => {
    for (const spy of spies) spy.mockRestore();
    syncBuiltinESMExports();
  });
}

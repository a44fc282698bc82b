/**
 * The long-lived services that code in lower rooms asks at call time. Only types are imported
 * here; each service's own module hands over its factory when it loads, and `main/start.ts`
 * loads them all.
 */
import { registeredService } from './service.ts';

/** What others ask of the game runner. */
export interface GameActivity {
  isRunning(instanceId: string): boolean;
}

export const [getGameRunner, registerGameRunner] =
  registeredService<GameActivity>('The game runner');

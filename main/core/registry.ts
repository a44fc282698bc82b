/**
 * The long-lived services that code in lower rooms asks at call time. Only their types are
 * imported here; each service's own module hands over its factory when it loads, and
 * `main/start.ts` loads them all.
 */
import { registeredService } from './service.ts';

export {};
void registeredService;

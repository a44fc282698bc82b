import { MISSING_SERVICE_TEXT } from '../../../bridge/missing-service.ts';
import { FetchError } from '../../base/network/fetch-error.ts';
import { endpointTable, type EndpointName } from '../endpoints.ts';

/** Returns a service's address. If there is none, fails as if the service couldn't be reached. */
export function addressOf(name: EndpointName): string {
  const address = endpointTable[name];
  if (!address) throw new FetchError('offline', MISSING_SERVICE_TEXT, { attempts: 0 });
  return address;
}

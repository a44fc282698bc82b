import { FetchError } from '../../base/network/fetch-error.ts';
import { endpointTable, type EndpointName } from '../endpoints.ts';

/** The address of a service that may have none; to the pages it is then out of reach. */
export function addressOf(name: EndpointName): string {
  const address = endpointTable[name];
  if (!address) throw new FetchError('offline', 'This service has no address', { attempts: 0 });
  return address;
}

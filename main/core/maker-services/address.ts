import { MISSING_SERVICE_TEXT } from '../../../bridge/missing-service.ts';
import { FetchError } from '../../base/network/fetch-error.ts';
import { endpointTable, type EndpointName } from '../endpoints.ts';

/** The address of a service that may have none; to the pages it is then out of reach. */
export function addressOf(name: EndpointName): string {
  const address = endpointTable[name];
  if (!address) throw new FetchError('offline', MISSING_SERVICE_TEXT, { attempts: 0 });
  return address;
}

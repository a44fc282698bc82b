/** How a request fails whose service has no address: there is nothing that trying again could do. */
export const MISSING_SERVICE_TEXT = 'This service has no address';

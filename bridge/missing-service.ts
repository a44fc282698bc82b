/** The error of a request whose service has no address in this build: pages offer no second try. */
export const MISSING_SERVICE_TEXT = 'This service has no address';

/** The error if this build has no address for a service. Pages then don't offer to try again. */
export const MISSING_SERVICE_TEXT = 'This service has no address';

export type ServiceResultCode =
  | 'SUCCESS'
  /** No Microsoft account is active, or the service refuses this request. */
  | 'FORBIDDEN'
  /** The account's session has ended: only a new sign-in helps. */
  | 'SIGN_IN_NEEDED'
  | 'CONNECTION_ISSUE'
  | 'TOO_MANY_REQUESTS'
  | 'SERVICE_NOT_AVAILABLE'
  | 'UNKNOWN_PROFILE'
  | 'PAYLOAD_TOO_LARGE'
  | 'INVALID_IMAGE'
  | 'NOT_FOUND'
  | 'LIMIT_REACHED'
  | 'ERROR';

/** The reply of a request about the player's skins, capes or friends. */
export interface ServiceResult<Data> {
  code: ServiceResultCode;
  data?: Data;
  /** `data` is from the back end's cache. If nothing is cached, it is missing or an empty list. */
  notModified?: boolean;
  retryAfterMs?: number;
  /** The friends service's own reason for a refusal, such as "CANNOT_ADD_SELF". */
  detailsStatus?: string;
  /** The skin was changed, but changing the cape failed. */
  partial?: 'cape';
}

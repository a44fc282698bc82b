/*
 * Turns a service's result code into text for the player; codes without an entry get the caller's
 * message or a general one.
 */
import type { ServiceResultCode } from '../../../bridge/records/service-result.ts';
import { m, type Message } from '../../messages/messages.ts';

const TEXTS: Partial<Record<ServiceResultCode, Message>> = {
  INVALID_IMAGE: m.customization_error_invalid_image,
  PAYLOAD_TOO_LARGE: m.customization_error_too_large,
  SIGN_IN_NEEDED: m.login_expired,
  TOO_MANY_REQUESTS: m.customization_error_rate_limited,
  CONNECTION_ISSUE: m.customization_error_offline,
  SERVICE_NOT_AVAILABLE: m.customization_error_offline,
  NOT_FOUND: m.customization_preset_not_found,
  LIMIT_REACHED: m.customization_preset_limit_reached,
};

export function skinErrorText(
  code: ServiceResultCode,
  otherwise: Message = m.customization_error_generic,
): string {
  // Messages are functions, called here and not in the table, so the text is made when it is asked
  // for.
  return (TEXTS[code] ?? otherwise)();
}

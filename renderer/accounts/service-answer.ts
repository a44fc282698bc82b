import type { ServiceResult } from '../../bridge/records/service-result.ts';

/** Returns a request's answer, or the code "ERROR" if the back end gives none. */
export function answerOf<Data>(
  request: Promise<ServiceResult<Data>>,
): Promise<ServiceResult<Data>> {
  return withFallback(request, { code: 'ERROR' });
}

/** Returns a request's answer, or `fallback` if the back end gives none. */
export async function withFallback<Answer>(
  request: Promise<Answer>,
  fallback: Answer,
): Promise<Answer> {
  try {
    return await request;
  } catch (error) {
    console.error('The account services could not be asked:', error);
    return fallback;
  }
}

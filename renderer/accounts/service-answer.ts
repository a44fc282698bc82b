import type { ServiceResult } from '../../bridge/records/service-result.ts';

/** A request that gets no answer at all counts as one that was refused for no known reason. */
export function answerOf<Data>(
  request: Promise<ServiceResult<Data>>,
): Promise<ServiceResult<Data>> {
  return withFallback(request, { code: 'ERROR' });
}

/** What a request answers, or something else when it gets no answer at all. */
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

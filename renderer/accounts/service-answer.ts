import type { ServiceResult } from '../../bridge/records/service-result.ts';

/** A request that gets no answer at all counts as one that was refused for no known reason. */
export async function answerOf<Data>(
  request: Promise<ServiceResult<Data>>,
): Promise<ServiceResult<Data>> {
  try {
    return await request;
  } catch (error) {
    console.error('The account services could not be asked:', error);
    return { code: 'ERROR' };
  }
}

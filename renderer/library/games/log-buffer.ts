const LOG_BUFFER_MAX_LINES = 5000;

/** Somewhat later than at the limit, so that not every batch of lines moves the whole log. */
const LOG_BUFFER_TRIM_AT = 5250;

/** Adds to the log itself and keeps its newest lines. */
export function appendLogLines(log: string[], batch: readonly string[]): void {
  for (const line of batch.slice(-LOG_BUFFER_MAX_LINES)) log.push(line);
  if (log.length > LOG_BUFFER_TRIM_AT) log.splice(0, log.length - LOG_BUFFER_MAX_LINES);
}

export interface PlaytimeSummary {
  /** The last 14 days, today last. `day` is a local date such as "2026-01-31". */
  daily: { day: string; seconds: number }[];
  /** How many of the last days the chart shows. The two fields below are about the same days. */
  chartDays: number;
  sessionCount: number;
  longestSessionSeconds: number;
}

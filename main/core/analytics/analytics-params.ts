export type AnalyticsParams = Record<string, string | number | boolean>;

const MOST_PARAMS = 25;
const LONGEST_TEXT = 100;

/** The analytics service's rule for the names of events and of their parameters. */
export function isAnalyticsName(name: string): boolean {
  return /^[A-Za-z][A-Za-z0-9_]{0,39}$/.test(name);
}

/** Returns those of a page's parameters that may be sent, with long texts cut. */
export function sanitizeAnalyticsParams(value: unknown): AnalyticsParams {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return {};
  const clean = Object.entries(value).flatMap(
    ([name, param]): [string, AnalyticsParams[string]][] => {
      if (!isAnalyticsName(name)) return [];
      if (typeof param === 'string') return [[name, param.slice(0, LONGEST_TEXT)]];
      const isKept = Number.isFinite(param) || typeof param === 'boolean';
      return isKept ? [[name, param]] : [];
    },
  );
  return Object.fromEntries(clean.slice(0, MOST_PARAMS));
}

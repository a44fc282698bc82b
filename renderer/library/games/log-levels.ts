export interface LogLevelCounts {
  error: number;
  warn: number;
  info: number;
}

/** Each line counts once, for the gravest word in it. */
export function countLogLevels(lines: readonly string[]): LogLevelCounts {
  const counts = { error: 0, warn: 0, info: 0 };
  for (const line of lines) {
    if (/error|exception/i.test(line)) counts.error++;
    else if (/warn/i.test(line)) counts.warn++;
    else if (/info/i.test(line)) counts.info++;
  }
  return counts;
}

/** Looks only for the game's own spelling, such as "ERROR": a chat may contain "error", too. */
export function logLineColorClass(line: string): string {
  if (line.includes('ERROR') || line.includes('Exception')) return 'text-danger';
  if (line.includes('WARN')) return 'text-warning';
  if (line.includes('INFO')) return 'text-secondary';
  return 'text-muted';
}

/**
 * "java.lang.Exception" alone, or with a colon and a message. Old versions of Forge name the mod in
 * a "LoaderExceptionModCrash".
 */
const THROWABLE = /^([A-Za-z_][\w.$]*(?:Exception|Error|Throwable|ExceptionModCrash))(?::(.+))?$/;

/** What the game was doing, and the exception that ended it. */
export function parseCrashReport(text: string): { description?: string; error?: string } {
  const description = /^Description:\s*(\S.*)$/m.exec(text)?.[1]?.trim();
  // The sections below the head repeat the exception in other forms.
  const head = text.split(/^-- .+ Details --\r?$/m, 1)[0]!;
  for (const line of head.split(/\r?\n/)) {
    const match = THROWABLE.exec(line);
    if (!match) continue;
    const message = match[2]?.trim();
    return { description, error: message ? `${match[1]}: ${message}` : match[1] };
  }
  return { description };
}

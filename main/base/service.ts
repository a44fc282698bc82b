/**
 * One object for the life of the process (a singleton), made when it is first asked for.
 * Tests make their own with the class.
 */
export function service<T>(create: () => T): () => T {
  return replaceableService(create)[0];
}

/** Like `service`, but tests can replace it: the code that uses it can't be handed another one. */
export function replaceableService<T>(
  create: () => T,
): [get: () => T, replace: (create: () => T) => void] {
  let factory = create;
  let made: { value: T } | undefined;
  const get = (): T => (made ??= { value: factory() }).value;
  const replace = (other: () => T): void => {
    factory = other;
    made = undefined;
  };
  return [get, replace];
}

/**
 * For a service of a higher room that lower rooms need: they import the getter, and the module that holds
 * the service sets with `provide` what it returns.
 */
export function providedService<T>(
  name: string,
): [get: () => T, provide: (answer: () => T) => void] {
  let answer: (() => T) | undefined;
  const get = (): T => {
    if (!answer) throw new Error(`${name} is not available`);
    return answer();
  };
  return [
    get,
    (other) => {
      answer = other;
    },
  ];
}

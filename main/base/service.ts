/**
 * One object for the life of the process (a singleton), made when it is first asked for.
 * Tests create their own objects from the same class.
 */
export function service<T>(create: () => T): () => T {
  return replaceableService(create)[0];
}

/** Like `service`, but tests can replace the object for all code that calls `get`. */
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
 * For a service that some modules may not import (see ARCHITECTURE.md): they import only the
 * getter, and the service's own module sets with `provide` what the getter returns.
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

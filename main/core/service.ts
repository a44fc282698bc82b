/**
 * One object for the life of the process, made when it is first asked for.
 * Tests make their own with the class.
 */
export function service<T>(create: () => T): () => T {
  let made: { value: T } | undefined;
  return () => (made ??= { value: create() }).value;
}

/**
 * The same for a service that code in lower rooms must reach: they import the getter
 * from `registry.ts`, and the module that holds the class hands over its factory.
 */
export function registeredService<T>(
  name: string,
): [get: () => T, register: (create: () => T) => void] {
  let factory: (() => T) | undefined;
  let made: { value: T } | undefined;
  const get = (): T => {
    if (!made) {
      if (!factory) throw new Error(`${name} is not available`);
      made = { value: factory() };
    }
    return made.value;
  };
  const register = (create: () => T): void => {
    factory = create;
    made = undefined;
  };
  return [get, register];
}

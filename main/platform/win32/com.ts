import koffi from 'koffi';

// Objects of Windows (COM). Every module that imports this one is only loaded on Windows.

/** A place in memory that belongs to Windows. */
export type Pointer = bigint;

const ole = koffi.load('ole32.dll');
const initialize = ole.func('int __stdcall CoInitializeEx(void *reserved, uint32_t model)');
const createInstance = ole.func(
  'int __stdcall CoCreateInstance(void *class, void *outer, uint32_t where, void *id, _Out_ void **object)',
);

/** A threading mode of Windows: each object belongs to the thread that made it. */
const ONE_THREAD = 2;
const IN_THIS_PROCESS = 1;

const POINTER_SIZE = 8;

/** Thrown when a function of Windows fails. `code` is its result as an unsigned number. */
export class WindowsError extends Error {
  override name = 'WindowsError';
  readonly code: number;

  constructor(what: string, result: number) {
    const code = result >>> 0;
    super(`${what} failed with 0x${code.toString(16)}`);
    this.code = code;
  }
}

/** Throws when the result of a function of Windows means a failure. */
export function check(what: string, result: number): void {
  if (result < 0) throw new WindowsError(what, result);
}

/** The 16 bytes of an identifier such as "00021401-0000-0000-C000-000000000046". */
export function guid(text: string): Buffer {
  const bytes = Buffer.from(text.replaceAll('-', ''), 'hex');
  // Its first three numbers lie in memory with their lowest byte first.
  bytes.subarray(0, 4).reverse();
  bytes.subarray(4, 6).reverse();
  bytes.subarray(6, 8).reverse();
  return bytes;
}

export function createObject(classId: string, interfaceId: string): Pointer {
  initialize(null, ONE_THREAD);
  const object = [null];
  const ids = [guid(classId), guid(interfaceId)] as const;
  check('CoCreateInstance', createInstance(ids[0], null, IN_THIS_PROCESS, ids[1], object));
  return object[0]!;
}

/**
 * Calls the method at this place, counted from 0, in the object's table of methods. The first three
 * methods are the same for every object. `parameters` are the C types of `args`.
 */
export function callMethod(
  object: Pointer,
  place: number,
  parameters = '',
  ...args: unknown[]
): void {
  const table = koffi.decode(object, 'void *') as Pointer;
  const method = koffi.decode(table, place * POINTER_SIZE, 'void *') as Pointer;
  check(`Method ${place}`, koffi.call(method, prototype(parameters), object, ...args) as number);
}

/** Calls a method that returns an object through its last parameter, and returns that object. */
export function askMethod(
  object: Pointer,
  place: number,
  parameters: string,
  ...args: unknown[]
): Pointer {
  const answer = [null];
  const types = [parameters, '_Out_ void **'].filter((type) => type !== '').join();
  callMethod(object, place, types, ...args, answer);
  return answer[0]!;
}

export function interfaceOf(object: Pointer, interfaceId: string): Pointer {
  return askMethod(object, 0, 'void *', guid(interfaceId));
}

export function release(...objects: Pointer[]): void {
  for (const object of objects) callMethod(object, 2);
}

const prototypes = new Map<string, ReturnType<typeof koffi.proto>>();

function prototype(parameters: string): ReturnType<typeof koffi.proto> {
  const list = ['void *', parameters].filter((type) => type !== '').join();
  let known = prototypes.get(list);
  if (!known) {
    known = koffi.proto(`int __stdcall (${list})`);
    prototypes.set(list, known);
  }
  return known;
}

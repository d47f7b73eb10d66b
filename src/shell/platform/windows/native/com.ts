import { loadKoffi, windowsLibrary } from './library.ts';

const ole32 = windowsLibrary('ole32.dll', {
  CoInitializeEx: 'int32_t (void *reserved, uint32_t flags)',
  CoCreateInstance:
    'int32_t (const uint8_t *classId, void *outer, uint32_t context, const uint8_t *interfaceId, _Out_ void **object)',
});

const APARTMENT_THREADED = 2;
const IN_PROCESS = 1;
const [QUERY_INTERFACE, RELEASE] = [0, 2];

/** The binary form of an id such as "{00021401-0000-0000-C000-000000000046}". */
export function guid(text: string): Buffer {
  const bytes = Buffer.from(text.replaceAll(/[{}-]/g, ''), 'hex');
  for (const [start, end] of [
    [0, 4],
    [4, 6],
    [6, 8],
  ] as const)
    bytes.subarray(start, end).reverse();
  return bytes;
}

/** A COM object, seen through one of its interfaces. The caller that gets one releases it. */
export class ComObject {
  /** For functions that take the object as an argument. */
  readonly pointer: bigint;

  private constructor(pointer: bigint) {
    this.pointer = pointer;
  }

  static create(classId: string, interfaceId: string): ComObject {
    // Fails harmlessly if this thread has been initialized.
    ole32.CoInitializeEx(null, APARTMENT_THREADED);
    return ComObject.receive((object) =>
      checkResult(ole32.CoCreateInstance(guid(classId), null, IN_PROCESS, guid(interfaceId), object)),
    );
  }

  /** Returns the object that `run` puts into its argument. */
  static receive(run: (object: [bigint | null]) => void): ComObject {
    const object: [bigint | null] = [null];
    run(object);
    return new ComObject(object[0]!);
  }

  /**
   * Calls a method by its position in the interface, where IUnknown's three methods come first. The parameters are
   * written as in C. Throws if the method fails.
   */
  call(position: number, parameters = '', ...args: unknown[]): void {
    checkResult(this.#invoke(position, parameters, args));
  }

  as(interfaceId: string): ComObject {
    const parameters = 'const uint8_t *interfaceId, _Out_ void **object';
    return ComObject.receive((object) => this.call(QUERY_INTERFACE, parameters, guid(interfaceId), object));
  }

  release(): void {
    this.#invoke(RELEASE, '', []);
  }

  #invoke(position: number, parameters: string, args: unknown[]): number {
    const koffi = loadKoffi();
    const methods = koffi.decode(this.pointer, 'void *') as bigint;
    const method = (koffi.decode(methods, 'void *', position + 1) as bigint[])[position];
    const type = koffi.proto(`int32_t (void *self${parameters && `, ${parameters}`})`);
    return koffi.call(method, type, this.pointer, ...args) as number;
  }
}

export class ComError extends Error {
  readonly result: number;

  constructor(result: number) {
    super(`COM 调用失败（错误 0x${result.toString(16).toUpperCase()}）`);
    this.result = result;
  }
}

export function checkResult(result: number): void {
  if (result < 0) throw new ComError(result >>> 0);
}

import { loadKoffi, windowsLibrary } from './library.ts';

const ole32 = windowsLibrary('ole32.dll', {
  CoInitializeEx: 'int32_t (void *reserved, uint32_t flags)',
  CoCreateInstance:
    'int32_t (const uint8_t *classId, void *outer, uint32_t context, const uint8_t *interfaceId, _Out_ void **object)',
});

/** Needs no message loop, which this thread doesn't have. */
const MULTITHREADED = 0;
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

/** A COM object, seen through one of its interfaces. */
export class ComObject {
  readonly #pointer: bigint;

  private constructor(pointer: bigint) {
    this.#pointer = pointer;
  }

  /** The caller must release the object. */
  static create(classId: string, interfaceId: string): ComObject {
    // Fails harmlessly if this thread has been initialized.
    ole32.CoInitializeEx(null, MULTITHREADED);
    const created: [bigint | null] = [null];
    check(ole32.CoCreateInstance(guid(classId), null, IN_PROCESS, guid(interfaceId), created));
    return new ComObject(created[0]!);
  }

  /**
   * Calls a method by its position in the interface, which begins with the three methods of IUnknown. Its parameters are
   * declared as in C. Throws if the method fails.
   */
  call(position: number, parameters = '', ...args: unknown[]): void {
    check(this.#invoke(position, parameters, args));
  }

  /** Passes the object, seen through another interface, to `use`. */
  as(interfaceId: string, use: (object: ComObject) => void): void {
    const found: [bigint | null] = [null];
    this.call(QUERY_INTERFACE, 'const uint8_t *interfaceId, _Out_ void **object', guid(interfaceId), found);
    const object = new ComObject(found[0]!);
    try {
      use(object);
    } finally {
      object.release();
    }
  }

  release(): void {
    this.#invoke(RELEASE, '', []);
  }

  #invoke(position: number, parameters: string, args: unknown[]): number {
    const koffi = loadKoffi();
    const methods = koffi.decode(this.#pointer, 'void *') as bigint;
    const method = (koffi.decode(methods, 'void *', position + 1) as bigint[])[position];
    const type = koffi.proto(`int32_t (${['void *self', parameters].filter(Boolean).join(', ')})`);
    return koffi.call(method, type, this.#pointer, ...args) as number;
  }
}

function check(result: number): void {
  if (result < 0) throw new Error(`COM 调用失败（错误 0x${(result >>> 0).toString(16).toUpperCase()}）`);
}

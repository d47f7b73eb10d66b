import { createRequire } from 'node:module';
import type koffi from 'koffi';

type Koffi = typeof koffi;
type NativeFunction = ReturnType<ReturnType<Koffi['load']>['func']>;

/** Loads the package on first use, as only Windows needs it, and synchronously, as the start reads the registry. */
export const loadKoffi = (): Koffi => createRequire(import.meta.url)('koffi') as Koffi;

/**
 * Returns the functions of a Windows library. A signature is a C declaration without the name, such as
 * "int32_t (intptr_t window, str16 text)". The members of its structures are given by the structures' names, which must
 * be unique in the program. Each function is looked up on first use.
 */
export function windowsLibrary<Name extends string>(
  file: string,
  signatures: Record<Name, string>,
  structures: Record<string, Record<string, string>> = {},
): Record<Name, NativeFunction> {
  const functions = {} as Record<Name, NativeFunction>;
  let library: ReturnType<Koffi['load']> | undefined;
  const open = () => {
    const koffi = loadKoffi();
    for (const [name, members] of Object.entries(structures)) koffi.struct(name, members);
    return koffi.load(file);
  };
  for (const name of Object.keys(signatures) as Name[]) {
    let found: NativeFunction | undefined;
    Object.defineProperty(functions, name, {
      get: () => (found ??= (library ??= open()).func(signatures[name].replace('(', `${name}(`))),
    });
  }
  return functions;
}

import { createRequire } from 'node:module';

type Koffi = (typeof import('koffi'))['default'];
type NativeFunction = ReturnType<ReturnType<Koffi['load']>['func']>;

const load = createRequire(import.meta.url);

/** Loads the package on first use, as only Windows needs it, and synchronously, as the start reads the registry. */
export const loadKoffi = (): Koffi => load('koffi') as Koffi;

/**
 * Returns the functions of a Windows library. A signature is a C declaration without the name, such as
 * "int32_t (intptr_t window, str16 text)". Each function is looked up on first use.
 */
export function windowsLibrary<Name extends string>(
  file: string,
  signatures: Record<Name, string>,
): Record<Name, NativeFunction> {
  const functions = {} as Record<Name, NativeFunction>;
  for (const name of Object.keys(signatures) as Name[]) {
    const declaration = signatures[name].replace('(', `${name}(`);
    let found: NativeFunction | undefined;
    Object.defineProperty(functions, name, { get: () => (found ??= loadKoffi().load(file).func(declaration)) });
  }
  return functions;
}

/*
 * Collects root certificates from the Windows stores of the machine and the user, leaving out
 * those that are also in the store of disallowed ones. Base64 text lets sets compare certificates
 * by content.
 */
import { promisify } from 'node:util';
import { loadKoffi, windowsLibrary } from './library.ts';

const crypt32 = windowsLibrary(
  'crypt32.dll',
  {
    CertOpenStore: 'void *(intptr_t provider, uint32_t encoding, void *cryptography, uint32_t flags, str16 name)',
    CertEnumCertificatesInStore: 'void *(void *store, void *previous)',
    CertCloseStore: 'int32_t (void *store, uint32_t flags)',
  },
  { CertificateContext: { encoding: 'uint32_t', bytes: 'void *', size: 'uint32_t' } },
);

const SYSTEM_STORE = 10;
const [CURRENT_USER, LOCAL_MACHINE] = [1 << 16, 2 << 16];
const [OPEN_EXISTING, READ_ONLY] = [0x4000, 0x8000];

/** Returns the root certificates that the machine or the user trusts, in base64. */
export async function trustedRoots(): Promise<string[]> {
  const [trusted, refused] = await Promise.all([readStores('Root'), readStores('Disallowed')]);
  return [...trusted].filter((certificate) => !refused.has(certificate));
}

async function readStores(name: string): Promise<Set<string>> {
  // A certificate found in both places is kept once by the set.
  const stores = await Promise.all([LOCAL_MACHINE, CURRENT_USER].map((place) => readStore(name, place)));
  return new Set(stores.flat());
}

async function readStore(name: string, place: number): Promise<string[]> {
  const koffi = loadKoffi();
  // Opening a store reads it, which may take a while.
  const open = promisify(crypt32.CertOpenStore.async);
  const store: unknown = await open(SYSTEM_STORE, 0, null, place | OPEN_EXISTING | READ_ONLY, name);
  // A store that can't be opened counts as empty, so the other stores still yield their
  // certificates.
  if (!store) return [];
  const certificates: string[] = [];
  let context: unknown = null;
  // Each call frees the context passed to it, so the bytes are copied before the next one. Running
  // to the end leaves no context to free.
  while ((context = crypt32.CertEnumCertificatesInStore(store, context))) {
    const { bytes, size } = koffi.decode(context, 'CertificateContext') as { bytes: bigint; size: number };
    certificates.push(Buffer.from(koffi.decode(bytes, 'uint8_t', size) as Uint8Array).toString('base64'));
  }
  crypt32.CertCloseStore(store, 0);
  return certificates;
}

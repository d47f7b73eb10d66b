/*
 * Turns text into base64 ciphertext and back with the data protection functions of crypt32. Both
 * directions share one helper, which lets Windows allocate the output, copies it and frees it.
 * Failures reject the promise with the Windows error code.
 */
import { loadKoffi, windowsLibrary } from './library.ts';

/**
 * Mirrors the native structure. `bytes` is a buffer on the way in, and the address of memory that
 * Windows allocated on the way out.
 */
interface Blob {
  size: number;
  bytes: Buffer | bigint | null;
}

const crypt32 = windowsLibrary(
  'crypt32.dll',
  {
    CryptProtectData:
      'int32_t (const Blob *plain, str16 name, void *entropy, void *reserved, void *prompt, uint32_t flags, ' +
      '_Out_ Blob *sealed)',
    CryptUnprotectData:
      'int32_t (const Blob *sealed, void *name, void *entropy, void *reserved, void *prompt, uint32_t flags, ' +
      '_Out_ Blob *plain)',
  },
  { Blob: { size: 'uint32_t', bytes: 'void *' } },
);
const kernel32 = windowsLibrary('kernel32.dll', {
  GetLastError: 'uint32_t ()',
  LocalFree: 'void *(void *memory)',
});

/** Encrypts with the key of the signed-in Windows user. */
export async function protect(plain: string): Promise<string> {
  return convert('CryptProtectData', Buffer.from(plain)).toString('base64');
}

export async function unprotect(sealed: string): Promise<string> {
  return convert('CryptUnprotectData', Buffer.from(sealed, 'base64')).toString();
}

function convert(name: keyof typeof crypt32, input: Buffer): Buffer {
  const output: Blob = { size: 0, bytes: null };
  if (!crypt32[name]({ size: input.length, bytes: input }, null, null, null, null, 0, output))
    throw new Error(`Windows 加密服务出错（错误 ${kernel32.GetLastError()}）`);
  try {
    // Has to copy the bytes, because the memory they come from is freed before the caller sees
    // them.
    return Buffer.from(loadKoffi().decode(output.bytes, 'uint8_t', output.size) as Uint8Array);
  } finally {
    kernel32.LocalFree(output.bytes);
  }
}

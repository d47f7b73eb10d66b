/** Encrypts with the key of the signed-in Windows user. */
export async function protect(plain: string): Promise<string> {
  // Imported on the first call, so the native module isn't loaded until something is sealed.
  const { Dpapi } = await import('@primno/dpapi');
  return Buffer.from(Dpapi.protectData(Buffer.from(plain), null, 'CurrentUser')).toString('base64');
}

export async function unprotect(sealed: string): Promise<string> {
  const { Dpapi } = await import('@primno/dpapi');
  // Undoes `protect`: Base64 to bytes, then decrypted to UTF-8 text.
  return Buffer.from(Dpapi.unprotectData(Buffer.from(sealed, 'base64'), null, 'CurrentUser')).toString();
}

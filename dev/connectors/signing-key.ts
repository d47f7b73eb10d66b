import { createPrivateKey, createPublicKey, generateKeyPairSync, type KeyObject } from 'node:crypto';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';

export const PUBLISHER = 'pelvo-devu';

export interface SigningKey {
  privateKey: KeyObject;
  /** The key's record in "trusted-keys.json". */
  trusted: { keyId: string; publisher: string; publicKey: string; idPatterns: string[] };
}

type KeyScope = Partial<Omit<SigningKey['trusted'], 'publicKey'>>;

export function createSigningKey(
  scope: KeyScope = {},
  privateKey = generateKeyPairSync('ed25519').privateKey,
): SigningKey {
  const publicKey = createPublicKey(privateKey).export({ type: 'spki', format: 'pem' }).toString();
  return {
    privateKey,
    trusted: { keyId: 'development', publisher: PUBLISHER, idPatterns: ['*'], ...scope, publicKey },
  };
}

/** Creates the key on first use. Installed packages are verified before each call, so it must survive restarts. */
export function openSigningKey(file: string, scope?: KeyScope): SigningKey {
  if (existsSync(file)) return createSigningKey(scope, createPrivateKey(readFileSync(file)));
  const key = createSigningKey(scope);
  writeFileSync(file, key.privateKey.export({ type: 'pkcs8', format: 'pem' }), { mode: 0o600 });
  return key;
}

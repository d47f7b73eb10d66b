import { maskSecret } from './masks.ts';

export type SecretProvider = () => string[];

/** Masks the secrets that services hold at the moment of writing. */
export class SecretGuard {
  readonly #providers: SecretProvider[] = [];

  add(provider: SecretProvider): void {
    this.#providers.push(provider);
  }

  mask(text: string): string {
    const secrets = this.#providers.flatMap((provider) => provider()).filter(Boolean);
    // The longest first: a secret may hold another one.
    secrets.sort((a, b) => b.length - a.length);
    return secrets.reduce((masked, secret) => masked.replaceAll(secret, () => maskSecret(secret)), text);
  }
}

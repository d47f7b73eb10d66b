import { maskSecret } from './masks.ts';

export type SecretProvider = () => string[];

/** Masks the secrets that services hold at the moment of writing. */
export class SecretGuard {
  readonly #providers: SecretProvider[] = [];

  add(provider: SecretProvider): void {
    this.#providers.push(provider);
  }

  mask(text: string): string {
    // The longest first: a secret may hold another one.
    const secrets = this.#providers.flatMap((provider) => provider()).sort((a, b) => b.length - a.length);
    let masked = text;
    for (const secret of secrets) {
      // Most lines are short, and most secrets long.
      if (!secret || secret.length > masked.length) continue;
      masked = masked.replaceAll(secret, () => maskSecret(secret));
      const inJson = JSON.stringify(secret).slice(1, -1);
      if (inJson !== secret) masked = masked.replaceAll(inJson, () => maskSecret(secret));
    }
    return masked;
  }

  /** Masks every text inside a value; what has no JSON form is dropped. */
  maskValue(value: object): unknown {
    return JSON.parse(JSON.stringify(value), (_key, entry: unknown) =>
      typeof entry === 'string' ? this.mask(entry) : entry,
    );
  }
}

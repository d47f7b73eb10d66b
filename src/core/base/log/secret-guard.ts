import { maskSecret } from './masks.ts';

export type SecretProvider = () => string[];

/** Masks the secrets that the registered providers currently hold. */
export class SecretGuard {
  readonly #providers: SecretProvider[] = [];

  add(provider: SecretProvider): void {
    this.#providers.push(provider);
  }

  current(): string[] {
    return this.#providers.flatMap((provider) => provider());
  }

  /** `earlier` are secrets that were current when the text was made, and may have been replaced since. */
  mask(text: string, earlier: string[] = []): string {
    // Longest first, because one secret may contain another.
    const secrets = [...new Set([...this.current(), ...earlier])].sort((a, b) => b.length - a.length);
    let masked = text;
    for (const secret of secrets) {
      // Fast path: most secrets are longer than most lines.
      if (!secret || secret.length > masked.length) continue;
      masked = masked.replaceAll(secret, () => maskSecret(secret));
      const inJson = JSON.stringify(secret).slice(1, -1);
      if (inJson !== secret) masked = masked.replaceAll(inJson, () => maskSecret(secret));
    }
    return masked;
  }

  /** Masks every string in a value. Anything that JSON can't represent is dropped. */
  maskValue(value: object): unknown {
    return JSON.parse(JSON.stringify(value), (_key, entry: unknown) =>
      typeof entry === 'string' ? this.mask(entry) : entry,
    );
  }
}

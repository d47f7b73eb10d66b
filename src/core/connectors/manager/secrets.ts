/*
 * Stores one encrypted file per connector in its profile folder, and validates credentials that a
 * user enters. `save` wraps the values in an envelope with the session's root and the connector's
 * id, and `read` returns them only if both still match. Both check the session before and after
 * the codec's work, because the user may change during that wait. `snapshot` copies the encrypted
 * bytes as they are and needs no codec.
 */
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { type Fields, fieldsOf, isFields, textOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import { refuse } from '../errors.ts';
import type { ConnectorManifestV2 } from '../package/manifest.ts';
import { replaceFile } from '../store/durable.ts';
import { type ConnectorSession, profileDir } from './layout.ts';
import type { SecretCodec } from './options.ts';
import type { Sessions } from './sessions.ts';

/**
 * Counts UTF-8 bytes, not characters: a Chinese character usually takes three.
 */
const MAX_CREDENTIAL_BYTES = 65_536;

const secretsFile = (session: ConnectorSession, id: string) => join(profileDir(session, id), 'secrets.bin');

/** A connector's credentials, encrypted together with the names of the user and connector that they belong to. */
export class Secrets {
  readonly #sessions: Sessions;
  readonly #codec: SecretCodec | undefined;

  constructor(sessions: Sessions, codec: SecretCodec | undefined) {
    this.#sessions = sessions;
    this.#codec = codec;
  }

  has(session: ConnectorSession, id: string): boolean {
    return existsSync(secretsFile(session, id));
  }

  /**
   * A connector without a file yields an empty object, even if there is no codec.
   */
  async read(session: ConnectorSession, id: string): Promise<Fields> {
    this.#sessions.assert(session);
    const file = secretsFile(session, id);
    if (!existsSync(file)) return {};
    // Only a failed decryption is caught here, and it ends in the refusal below. A missing codec
    // keeps its own error.
    const text = await this.#requireCodec()
      .decrypt(readFileSync(file))
      .catch(() => '');
    this.#sessions.assert(session);
    // A file that was copied from another user's or connector's profile may decrypt well, but its
    // envelope names the wrong owner.
    const { root, id: owner, value } = fieldsOf(parseJson(text));
    return root === session.root && owner === id && isFields(value) ? value : refuse('连接器凭证损坏或账号不匹配');
  }

  /** `beforeWrite` may throw to prevent the write. */
  async save(session: ConnectorSession, id: string, value: Fields, beforeWrite?: () => void): Promise<void> {
    this.#sessions.assert(session);
    const envelope = JSON.stringify({ root: session.root, id, value });
    const bytes = await this.#requireCodec()
      .encrypt(envelope)
      .catch(() => refuse('系统安全凭证存储不可用'));
    this.#sessions.assert(session);
    // Nothing is awaited between this call and the replacement, so what `beforeWrite` has checked
    // still holds at the write.
    beforeWrite?.();
    replaceFile(secretsFile(session, id), bytes);
  }

  /** Returns a function that puts the file back as it is now. */
  snapshot(session: ConnectorSession, id: string): () => void {
    const file = secretsFile(session, id);
    const bytes = existsSync(file) ? readFileSync(file) : undefined;
    // If there was no file at the time of the snapshot, undoing means deleting the one written
    // since. After the session has ended, this throws and leaves the file alone.
    return () => {
      this.#sessions.assert(session);
      if (bytes) replaceFile(file, bytes);
      else rmSync(file, { force: true });
    };
  }

  #requireCodec(): SecretCodec {
    return this.#codec ?? refuse('系统安全凭证存储不可用');
  }
}

/** Parses what the user entered, and checks it against the fields that the signed manifest declares. */
export function parseCredential({ auth: { fields = [] } }: ConnectorManifestV2, text = ''): Fields {
  if (typeof text !== 'string' || Buffer.byteLength(text) > MAX_CREDENTIAL_BYTES)
    refuse('连接器授权信息过长或格式无效');
  // Empty input counts as no values, which passes only if no field is required.
  const values = parseJson(text || '{}');
  if (!isFields(values)) refuse('连接器授权信息格式无效');
  const isDeclared = ([name, value]: [string, unknown]) =>
    typeof value === 'string' && fields.some((field) => field.name === name);
  // With a required `token` and an optional `note`, `{"token":"a"}` passes.
  // `{"token":"a","x":"b"}` fails because `x` is undeclared, and `{"note":"b"}` fails because
  // `token` is missing.
  if (
    !Object.entries(values).every(isDeclared) ||
    fields.some(({ name, required }) => required && !textOf(values[name]))
  ) {
    refuse('连接器授权字段不符合已验证的配置');
  }
  return values;
}

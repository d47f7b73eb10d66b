import { join } from 'node:path';
import type { Log } from '#core/base';
import { fieldsOf, textOf } from '#shared/lib/fields';
import { isPhoneTopicTitlePlaceholder } from '#shared/mirror/ids';
import { SavedFile } from '../saved-file.ts';

interface PhonePelvoBinding {
  phoneConvId: string;
  localSessionId: string;
  /** The last good title of the topic. */
  title?: string;
  boundAt: number;
}

/** Which local session runs which topic of the phone, for one user. Each of the two is in at most one pair. */
export class PhonePelvoSessionMap {
  readonly #file: SavedFile;
  readonly #bindings = new Map<string, PhonePelvoBinding>();

  private constructor(file: SavedFile) {
    this.#file = file;
  }

  static async open(baseDir: string, log: Pick<Log, 'warn'>): Promise<PhonePelvoSessionMap> {
    const map = new PhonePelvoSessionMap(new SavedFile(join(baseDir, 'phone-pelvo-sessions.json'), log));
    for (const [phoneConvId, stored] of Object.entries(fieldsOf((await map.#file.read()).bindings))) {
      const { localSessionId: id, title, boundAt } = fieldsOf(stored);
      const localSessionId = textOf(id);
      if (!localSessionId) continue;
      map.#bindings.set(phoneConvId, { phoneConvId, localSessionId, title: textOf(title), boundAt: Number(boundAt) });
    }
    return map;
  }

  getByPhoneConvId(phoneConvId: string): Readonly<PhonePelvoBinding> | undefined {
    return this.#bindings.get(phoneConvId.trim());
  }

  getByLocalSessionId(localSessionId: string): Readonly<PhonePelvoBinding> | undefined {
    const id = localSessionId.trim();
    return [...this.#bindings.values()].find((binding) => binding.localSessionId === id);
  }

  /** A title replaces only a placeholder. */
  bind(phoneId: string, sessionId: string, givenTitle = ''): void {
    const [phoneConvId, localSessionId] = [phoneId.trim(), sessionId.trim()];
    if (!phoneConvId || !localSessionId) throw new Error('phoneConvId / localSessionId required');
    const old = this.#bindings.get(phoneConvId)?.title ?? '';
    const title = (isPhoneTopicTitlePlaceholder(old, localSessionId) && givenTitle.trim()) || old || undefined;
    const previous = this.getByLocalSessionId(localSessionId);
    if (previous) this.#bindings.delete(previous.phoneConvId);
    this.#bindings.set(phoneConvId, { phoneConvId, localSessionId, title, boundAt: Date.now() });
    this.#save();
  }

  unbindPhone(phoneConvId: string): void {
    if (this.#bindings.delete(phoneConvId.trim())) this.#save();
  }

  close(): Promise<void> {
    return this.#file.close();
  }

  #save(): void {
    this.#file.write(JSON.stringify({ bindings: Object.fromEntries(this.#bindings) }, null, 2));
  }
}

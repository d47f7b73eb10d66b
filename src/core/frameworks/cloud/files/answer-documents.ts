import { constants, copyFile, readFile, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { LocalCopies } from '#core/drive';
import type { FileBlock } from '#shared/chat/chat';
import { percentDecoded } from '#shared/lib/percent-decoded';
import type { CloudStore } from '../store/cloud-store.ts';
import { isHttpUrl } from '../store/file-locality.ts';

/** These may show the files beside them, or link to them. */
const DOCUMENT = /\.(?:html?|md|markdown)$/i;

/**
 * The agent may write a report anew and leave its pictures as they were. Each answer has its own folder, so the new report
 * gets copies of the files that it names and that only an earlier answer has delivered.
 */
export class AnswerDocuments {
  readonly #store: Pick<CloudStore, 'getMessages'>;
  readonly #copies: Pick<LocalCopies, 'addOfTask'>;
  /** The files that were put beside each document, by its path. */
  readonly #added = new Map<string, FileBlock[]>();

  constructor(store: Pick<CloudStore, 'getMessages'>, copies: Pick<LocalCopies, 'addOfTask'>) {
    this.#store = store;
    this.#copies = copies;
  }

  /** Call it whenever the conversation's files may be shown next. Never rejects. */
  async complete(conversationId: string): Promise<void> {
    const earlier = new Map<string, FileBlock>();
    for (const { role, blocks, outcome } of this.#store.getMessages(conversationId)) {
      const files = blocks.filter((block): block is FileBlock => block.type === 'file' && role !== 'user');
      const here = files.filter(({ name, url }) => name && url && !isHttpUrl(url));
      const others = [...earlier.values()].filter((other) => !files.some(({ name }) => name === other.name));
      // An unfinished answer may still deliver a version of its own.
      const documents = outcome === 'open' ? [] : here.filter(({ name }) => DOCUMENT.test(name!));
      for (const { url } of documents) await this.#addNamed(conversationId, url!, others);
      for (const file of here) earlier.set(file.name!, file);
    }
  }

  /** Returns the files beside a document, which the user may change like those that came with it. */
  beside(document: string): readonly FileBlock[] {
    return this.#added.get(document) ?? [];
  }

  async #addNamed(conversationId: string, document: string, files: readonly FileBlock[]): Promise<void> {
    if (this.#added.has(document)) return;
    const added: FileBlock[] = [];
    this.#added.set(document, added);
    const content = files.length > 0 ? await readFile(document, 'utf8').catch(() => '') : '';
    const text = content.replaceAll(/(?:%[\da-f]{2})+/gi, percentDecoded);
    for (const file of files.filter(({ name }) => text.includes(name!))) {
      const path = join(dirname(document), file.name!);
      added.push({ ...file, url: path });
      try {
        await copyFile(file.url!, path, constants.COPYFILE_EXCL);
        await this.#copies.addOfTask({ id: conversationId, path, version: undefined, file: await stat(path) });
      } catch {
        // It is there since an earlier run, or the user has moved the earlier one away.
      }
    }
  }
}

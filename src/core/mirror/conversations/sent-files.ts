import { join } from 'node:path';
import { editRecords, type Log, recordsFormat, StateFile } from '#core/base';
import type { ChatMessage } from '#shared/chat/chat';
import { isSameTurn, turnIdsOf } from '#shared/chat/turn-identity';
import { itemsOf } from '#shared/lib/fields';

/** The agent may store a prompt under an id of its own, and a little later than it passed here. */
const SAME_PROMPT_MS = 60_000;

const FORMAT = recordsFormat({
  parse: (stored) => itemsOf(stored).filter(({ blocks }) => Array.isArray(blocks)) as unknown as ChatMessage[],
});

const textIn = ({ blocks }: ChatMessage) => blocks.flatMap((block) => (block.type === 'text' ? block.text : [])).join();
const hasFiles = ({ blocks }: ChatMessage) => blocks.some(({ type }) => type === 'file' || type === 'image');

/** The phone's questions that came with files, by conversation. The agent's history has only their texts. */
export class SentFiles {
  readonly #file: StateFile<ReadonlyMap<string, ChatMessage[]>>;

  private constructor(file: StateFile<ReadonlyMap<string, ChatMessage[]>>) {
    this.#file = file;
  }

  static async open(baseDir: string, log: Pick<Log, 'warn'>): Promise<SentFiles> {
    const file = new StateFile(join(baseDir, 'phone-files.json'), FORMAT, {
      log,
      readFailure: '[mobileMirror] 手机文件记录读取失败',
      writeFailure: '[mobileMirror] 手机文件记录写入失败',
    });
    await file.open();
    return new SentFiles(file);
  }

  /** Replaces what is known of the same question. */
  keep(question: ChatMessage): void {
    const { id, conversationId } = question;
    if (!hasFiles(question)) return;
    const edit = editRecords<ChatMessage[]>((all) => {
      const others = (all.get(conversationId) ?? []).filter((other) => other.id !== id);
      all.set(conversationId, [...others, question]);
    });
    this.#file.note(edit);
  }

  /** Returns the messages with the files of their questions. */
  addTo(conversationId: string, messages: ChatMessage[]): ChatMessage[] {
    const completed = [...messages];
    for (const sent of this.#file.state.get(conversationId) ?? []) {
      const index = findQuestion(completed, sent);
      const stored = completed[index];
      if (stored && !hasFiles(stored)) completed[index] = { ...stored, blocks: sent.blocks };
    }
    return completed;
  }

  forget(conversationId: string): void {
    this.#file.note(editRecords((all) => void all.delete(conversationId)));
  }

  close(): Promise<void> {
    return this.#file.close();
  }
}

function findQuestion(messages: ChatMessage[], sent: ChatMessage): number {
  const questions = messages.map((message) => (message.role === 'user' ? message : undefined));
  const known = questions.findIndex((question) => question && isSameTurn(turnIdsOf(sent), turnIdsOf(question)));
  if (known >= 0) return known;
  const isAlike = (question: ChatMessage) =>
    !hasFiles(question) &&
    textIn(question) === textIn(sent) &&
    Math.abs(question.createdAt - sent.createdAt) < SAME_PROMPT_MS;
  return questions.findIndex((question) => question && isAlike(question));
}

import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { type Log, StateFile } from '#core/base';
import { type Fields, fieldsOf, isFields } from '#shared/lib/fields';
import { originTaskIdFromMobileHitlTaskId as originOf } from '#shared/mirror/ids';
import { CHAT_FILE, decodeChat } from '../chat/chat-file.ts';

interface AwaitedState {
  /** The ids of the turns that the agent hasn't ended. Each is a session id and a task id. */
  pending: readonly string[];
  /** The frames that end a turn, by task id, until the cloud has read them. */
  undelivered: ReadonlyMap<string, Fields>;
}

interface UnfinishedTurn {
  sessionId: string;
  taskId: string;
}

const FORMAT = {
  initial: (): AwaitedState => ({ pending: [], undelivered: new Map() }),
  parse: (json: unknown) => (isFields(json) ? parseState(json) : undefined),
  serialize: ({ pending, undelivered }: AwaitedState) =>
    JSON.stringify({
      pending: Object.fromEntries(pending.map((id) => [id, ''])),
      undelivered: Object.fromEntries(undelivered),
    }),
};

/** The turns whose end the phone waits for. If the application is killed, the next run has to end them. */
export class AwaitedTurns {
  readonly #file: StateFile<AwaitedState>;

  private constructor(file: StateFile<AwaitedState>) {
    this.#file = file;
  }

  /** `onRecovered` is called if the file could be read only some time later. */
  static async open(baseDir: string, log: Pick<Log, 'warn'>, onRecovered?: () => void): Promise<AwaitedTurns> {
    const path = join(baseDir, 'phone-turns.json');
    const earlier = existsSync(path) ? undefined : await readFromChatFile(baseDir, log);
    const initial = () => earlier ?? FORMAT.initial();
    const file = new StateFile(
      path,
      { ...FORMAT, initial },
      {
        log,
        readFailure: '[mobileMirror] 手机任务记录读取失败',
        writeFailure: '[mobileMirror] 手机任务记录写入失败',
        onRecovered,
      },
    );
    await file.open();
    if (earlier) file.note((state) => ({ ...state }));
    return new AwaitedTurns(file);
  }

  listUnfinished(): UnfinishedTurn[] {
    return this.#file.state.pending.map((id) => {
      const [sessionId = '', taskId = ''] = id.split('::');
      return { sessionId, taskId };
    });
  }

  noteStart(sessionId: string, taskId: string): void {
    const id = `${sessionId}::${taskId}`;
    this.#file.note((state) => (state.pending.includes(id) ? state : { ...state, pending: [...state.pending, id] }));
  }

  /** The turn may have gone on under the id of an answered card. */
  noteEnd(taskId: string): void {
    const isOther = (id: string) => originOf(id.split('::')[1] ?? '') !== originOf(taskId);
    this.#file.note((state) =>
      state.pending.every(isOther) ? state : { ...state, pending: state.pending.filter(isOther) },
    );
  }

  listUndelivered(): [taskId: string, frame: Fields][] {
    return [...this.#file.state.undelivered];
  }

  /** Without a frame, forgets the task's. */
  keepUndelivered(taskId: string, frame?: Fields): void {
    this.#file.note((state) => {
      const undelivered = new Map(state.undelivered);
      if (frame) undelivered.set(taskId, frame);
      else if (!undelivered.delete(taskId)) return state;
      return { ...state, undelivered };
    });
  }

  close(): Promise<void> {
    return this.#file.close();
  }
}

function parseState({ pending, undelivered }: Fields): AwaitedState {
  const frames = Object.entries(fieldsOf(undelivered)).map(([taskId, frame]) => [taskId, fieldsOf(frame)] as const);
  return { pending: Object.keys(fieldsOf(pending)), undelivered: new Map(frames) };
}

/** Earlier versions kept these turns with the texts of the conversations. */
function readFromChatFile(baseDir: string, log: Pick<Log, 'warn'>): Promise<AwaitedState | undefined> {
  const file = new StateFile(join(baseDir, CHAT_FILE), { ...FORMAT, decode: decodeChat }, { log });
  return file.read().catch(() => undefined);
}

/*
 * Plays one simulated agent turn per request: it picks a scene by a word in the question, or else
 * asks the development model in rounds until an answer fails, breaks off or calls no tools. The
 * tools work on a sandbox of text files kept per user and session, so a later turn can read what
 * an earlier one wrote. Replies go out through the turn and its output, not as return values.
 * Running turns are kept with their abort controllers, which is how a cancellation reaches them.
 */
import { basename } from 'node:path';
import { restoreVisibleUserText } from '#shared/chat/user-context';
import { type Fields, fieldsOf, itemsOf, textOf } from '#shared/lib/fields';
import { messageParts, textFromParts } from '#shared/mirror/frames';
import { playScene } from '../model-scenes.ts';
import { CLOUD_SCENES } from './cloud-scenes.ts';
import { CloudTurn, type TurnOutput, type TurnRequest } from './cloud-turn.ts';
import { ReplyFiles } from './reply-files.ts';

interface Session {
  /**
   * The question of the session's previous turn. Absent during the first one.
   */
  earlier?: string;
  /** The session's sandbox: text files by name. */
  files: Map<string, string>;
  createJob(job: Fields): unknown;
}

export function requestText(frame: Fields): string {
  return textFromParts(messageParts(frame));
}

/** Returns the events in the data parts of a "message/stream" request. */
export function requestEvents(frame: Fields): Fields[] {
  return messageParts(frame).flatMap(({ data }) => itemsOf(fieldsOf(data).events));
}

/** Plays the scenes of the development model in a simulated sandbox, for desktops, the phone and scheduled tasks. */
export class CloudAgent {
  readonly files = new ReplyFiles();
  readonly #sessions = new Map<string, Session>();
  readonly #running = new Map<CloudTurn, AbortController>();
  readonly #createJob: (uid: string, job: Fields) => unknown;

  constructor(createJob: (uid: string, job: Fields) => unknown) {
    this.#createJob = createJob;
  }

  async run(request: TurnRequest, output: TurnOutput): Promise<void> {
    const abort = new AbortController();
    const turn = new CloudTurn(request, output, abort.signal, (file) => this.files.publish(request.host, file));
    const question = restoreVisibleUserText(request.question);
    const key = `${request.uid}/${request.sessionId}`;
    const session = this.#sessions.get(key) ?? {
      files: new Map<string, string>(),
      createJob: (job: Fields) => this.#createJob(request.uid, job),
    };
    // Stores a copy, so `session` still holds the previous question while this turn plays. Both
    // objects share one `files` map, so what the tools write stays in the session.
    this.#sessions.set(key, { ...session, earlier: question });
    this.#running.set(turn, abort);
    try {
      // The first matching word in the order of `CLOUD_SCENES` wins: a question with both 调研 and
      // 云端文件 plays 调研.
      const scene = Object.entries(CLOUD_SCENES).find(([word]) => question.includes(word))?.[1];
      await (scene ? scene(turn) : playModel(turn, question, session));
    } catch (error) {
      // After a cancellation, an error is the expected way out of a wait and ends the run quietly.
      // Without an abort it goes to the caller.
      if (!abort.signal.aborted) throw error;
    } finally {
      this.#running.delete(turn);
    }
  }

  /** Stops the matching turns without a further reply, and returns them. */
  cancel(matches: (request: TurnRequest) => boolean): CloudTurn[] {
    // An aborted turn stays in `#running` until its run settles, so a second call before then
    // returns it again.
    const turns = [...this.#running.keys()].filter((turn) => matches(turn.request));
    for (const turn of turns) this.#running.get(turn)?.abort();
    return turns;
  }
}

async function playModel(turn: CloudTurn, question: string, session: Session): Promise<void> {
  const { earlier } = session;
  const { attachments = [] } = turn.request;
  // Part of the answer, because a text before its thoughts would be folded away with the steps.
  const receipt = attachments.length > 0 ? `已收到附件：${attachments.join('、')}。\n\n` : '';
  const results: string[] = [];
  for (;;) {
    const answer = playScene({ question, earlier, results }, true);
    if (answer.status) return turn.output.fail(answer.status, `模型服务返回 ${answer.status}`);
    // All rounds write into one reply, so the text of a round after tool calls starts a new
    // paragraph. An empty text stays empty and gets neither the break nor the receipt.
    const start = results.length > 0 ? '\n\n' : receipt;
    await turn.say({ ...answer, text: answer.text && start + answer.text });
    if (answer.breaks) return turn.output.cut?.();
    if (!answer.tools) return turn.finish();
    for (const { name, args } of answer.tools) {
      // A tool that throws still adds its error message here, so the next round sees one result
      // per call, in call order.
      results.push(turn.step(name, args, () => runTool(turn, session, name, fieldsOf(args))));
    }
  }
}

function runTool(turn: CloudTurn, { files, createJob }: Session, tool: string, args: Fields): string {
  // Folders are dropped: `notes/a.md` and `a.md` are the same sandbox file.
  const name = basename(textOf(args.path) ?? '');
  switch (tool) {
    case 'write_file': {
      const body = String(args.content);
      files.set(name, body);
      turn.file({ name, mimeType: name.endsWith('.md') ? 'text/markdown' : 'text/plain', body });
      return `已写入 ${name}`;
    }
    case 'read_file':
      if (!files.has(name)) throw new Error(`ENOENT: ${name}`);
      return files.get(name)!;
    case 'list_directory':
      return [...files.keys()].join('\n') || '（空文件夹）';
    case 'cron_create_job': {
      const schedule = { kind: 'cron', expr: args.cron_expr, tz: 'Asia/Shanghai' };
      return JSON.stringify(createJob({ name: args.name, payload: { message: args.description }, schedule }));
    }
    case 'ask_user':
      throw new Error('云端不允许向用户提问');
    default:
      return `（云端沙箱模拟了 ${tool}）`;
  }
}

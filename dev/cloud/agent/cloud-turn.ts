/*
 * Turns what a scene does into protocol frames and hands them to the turn's output. Text,
 * reasoning, tool steps, references and files all pass through `parts`, which puts them under one
 * artifact ID, so they form a single reply; status texts go out as a separate kind of frame. Text
 * is paced like a model's stream, while the other frames are sent at once. A scene calls `finish`
 * last, since nothing here closes the reply by itself.
 */
import { randomUUID } from 'node:crypto';
import { delay } from '#shared/lib/async';
import type { Fields } from '#shared/lib/fields';
import { STEP_INFO_NAME, STEP_INFO_NAMESPACE } from '#shared/mirror/protocol';
import { PACE, pieces } from '../model-api.ts';
import type { SceneAnswer } from '../scene.ts';
import type { ReplyFile } from './reply-files.ts';

/** Where the replies of a turn go. */
export interface TurnOutput {
  result(result: Fields): void;
  /** Ends the turn with a JSON-RPC error. */
  fail(code: number, message: string): void;
  /** Sends a frame as it is. Only a desktop's socket takes it. */
  raw?(frame: object | string): void;
  /**
   * Called in place of a final frame when the model's answer breaks off.
   */
  cut?(): void;
}

export interface TurnRequest {
  uid: string;
  sessionId: string;
  taskId: string;
  question: string;
  /** Names of the attached files. */
  attachments?: string[];
  /** The host and port for the URLs of reply files. */
  host: string;
}

/** The replies that one turn of the cloud agent can send. */
export class CloudTurn {
  readonly request: TurnRequest;
  readonly output: TurnOutput;
  readonly signal: AbortSignal;
  readonly #publish: (file: ReplyFile) => object;
  readonly #artifactId = randomUUID();

  constructor(request: TurnRequest, output: TurnOutput, signal: AbortSignal, publish: (file: ReplyFile) => object) {
    this.request = request;
    this.output = output;
    this.signal = signal;
    this.#publish = publish;
  }

  /**
   * By default a frame adds to the reply and leaves it open. `append: false` marks it as a
   * restatement, and `final` closes the reply.
   */
  parts(parts: object[], { append = true, final = false } = {}): void {
    const artifact = { artifactId: this.#artifactId, parts };
    const { taskId } = this.request;
    this.output.result({ taskId, kind: 'artifact-update', append, lastChunk: final, final, artifact });
  }

  status(text: string): void {
    const status = { state: 'working', message: { parts: [{ kind: 'text', text }] } };
    this.output.result({ taskId: this.request.taskId, kind: 'status-update', final: false, status });
  }

  /**
   * Sends all the reasoning before the text and resolves one pause after the last piece. With
   * nothing to say it returns without waiting.
   */
  async say({ thinking = '', text = '', pace = PACE }: SceneAnswer): Promise<void> {
    const parts = [
      ...pieces(thinking, pace.characters).map((reasoningText) => ({ kind: 'reasoningText', reasoningText })),
      ...pieces(text, pace.characters).map((piece) => ({ kind: 'text', text: piece })),
    ];
    const startedAt = performance.now();
    for (let sent = 0; sent < parts.length; await delay(1000 / pace.piecesPerSecond, this.signal)) {
      // The number due comes from the time elapsed, so late timers don't slow the stream. At 20
      // pieces per second, a wake-up after 120 ms gives 2.4, and the loop sends until three pieces
      // are out.
      const due = ((performance.now() - startedAt) / 1000) * pace.piecesPerSecond;
      while (sent < Math.min(due, parts.length)) this.parts([parts[sent++]!]);
    }
  }

  /** Reports a tool call and its outcome, and returns the result text. */
  step(toolName: string, args: object, run: () => string, displayName?: string): string {
    // The call and its result are two frames with the same header and tool name, told apart by
    // `eventType`.
    const report = (payload: object) => {
      const header = { namespace: STEP_INFO_NAMESPACE, name: STEP_INFO_NAME };
      this.parts([{ kind: 'data', data: { commands: [{ header, payload: { toolName, displayName, ...payload } }] } }]);
    };
    report({ eventType: 'tool_call', arguments: args });
    let text: string;
    let success = true;
    try {
      // An error becomes the result text with `success` false instead of ending the turn, so the
      // model can go on from it.
      text = run();
    } catch (error) {
      text = (error as Error).message;
      success = false;
    }
    report({ eventType: 'tool_result', success, result: { content: [{ type: 'text', text }] } });
    return text;
  }

  references(references: { title: string; source: string; url: string }[]): void {
    const items = references.map(({ title, source, url }) => ({
      params: { name: source },
      card: { params: { title, subTitle: source, link: { webLink: { url } } } },
    }));
    this.parts([{ kind: 'data', data: { reference: { items } } }]);
  }

  file(file: ReplyFile): void {
    this.parts([this.#publish(file)]);
  }

  finish(): void {
    // The closing frame has no parts, so it adds nothing to the text already sent.
    this.parts([], { final: true });
  }
}

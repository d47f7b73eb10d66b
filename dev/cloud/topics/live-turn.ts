/*
 * Builds one interaction from the streamed replies of a task and records snapshots of it in the
 * topic store. The constructor publishes an empty turn, apply() folds each reply into the
 * collected state, and #publish() writes that state as a whole. Replies are gathered for a short
 * interval, while the final one or a call to end() publishes at once. The first end wins: later
 * replies and ends are ignored.
 */
import { type Fields, fieldsOf, itemsOf, textOf } from '#shared/lib/fields';
import { hasHeader } from '#shared/mirror/frames';
import { FILE_INFO_HEADER, INTERACTION_STATUS, STREAMING_TEXT_HEADER } from '#shared/mirror/ids';
import { CARD_ANSWER_HEADER, CARD_HEADER } from '#shared/mirror/protocol';
import type { TopicFields, TopicStore } from './topic-store.ts';
import { type Directive, payloadsOf } from './topic.ts';

const PUBLISH_INTERVAL_MS = 100;
/**
 * A final reply with another state finds no entry here, and the resulting undefined makes end()
 * use its default, normal.
 */
const END_STATUS: Record<string, number> = {
  completed: INTERACTION_STATUS.normal,
  failed: INTERACTION_STATUS.failed,
  canceled: INTERACTION_STATUS.aborted,
};

export interface LiveTurnOptions {
  topics: TopicStore;
  uid: string;
  topic: TopicFields;
  interactionId: string;
  taskId: string;
  query: string;
  /** The computer that runs the turn, if any. */
  origin?: string;
}

/** Turns the replies of a turn that no desktop reports into an interaction of its topic. */
export class LiveTurn {
  readonly #options: LiveTurnOptions;
  #text = '';
  #reasoning = '';
  #step = '';
  readonly #references: Fields[] = [];
  readonly #directives: Directive[] = [];
  #endStatus: number | undefined;
  #timer: NodeJS.Timeout | undefined;

  constructor(options: LiveTurnOptions) {
    this.#options = options;
    // The topic's title and other fields are passed only here. Later publishes name the topic by
    // its conv_id alone.
    options.topics.ensure(options.uid, options.topic);
    this.#publish(options.origin);
  }

  get isEnded(): boolean {
    return this.#endStatus !== undefined;
  }

  /** Applies the `result` of a reply. */
  apply(result: Fields): void {
    if (this.isEnded) return;
    const status = fieldsOf(result.status);
    const isStatus = result.kind === 'status-update';
    const parts = itemsOf(fieldsOf(isStatus ? status.message : result.artifact).parts);
    for (const part of parts) this.#applyPart(part, result.append === true, isStatus);
    const { origin } = this.#options;
    // Only the first reply after a publish starts the timer. Replies at 0, 40 and 80 ms share the
    // publish at 100 ms, so a steady stream can't keep postponing it.
    if (result.final !== true) this.#timer ??= setTimeout(() => this.#publish(origin), PUBLISH_INTERVAL_MS).unref();
    else this.end(END_STATUS[String(status.state)], isStatus ? this.#step : '', origin);
  }

  /** `origin` is the computer that has reported the end. Without it, the computer learns of the end, too. */
  end(status: number = INTERACTION_STATUS.normal, notice = '', origin?: string): void {
    if (this.isEnded) return;
    // The notice only fills in for a missing answer. Text that has already arrived stays, even if
    // the turn failed.
    if (status === INTERACTION_STATUS.failed) this.#text ||= notice;
    this.#endStatus = status;
    this.#publish(origin);
  }

  #applyPart(part: Fields, append: boolean, isStatus: boolean): void {
    const { text } = part;
    const reasoningText = part.kind === 'reasoningText' ? (part.reasoningText ?? text) : part.reasoningText;
    // Without `append`, a text replaces the earlier one: "Hel" and then "lo" give "Hello" with it
    // and "lo" without. A part with reasoning counts as that alone, and its `text` is then not
    // used for the step or the answer. An empty text doesn't clear the answer.
    if (typeof reasoningText === 'string') this.#reasoning = (append ? this.#reasoning : '') + reasoningText;
    else if (typeof text === 'string' && isStatus) this.#step = text;
    else if (typeof text === 'string' && text) this.#text = (append ? this.#text : '') + text;

    const { name, fileId, fileUrl } = fieldsOf(part.file);
    if (fileUrl) {
      const fileResultInfo = { fileName: name, path: fileUrl, taskFileId: fileId };
      this.#directives.push({ header: FILE_INFO_HEADER, payload: { fileResultInfo } });
    }
    const data = fieldsOf(part.data);
    const tool = fieldsOf(data.toolCall ?? data.tool_call);
    // A part that names no tool leaves the step as it was.
    this.#step = textOf(tool.displayName ?? tool.display_name) ?? textOf(tool.name) ?? this.#step;
    this.#references.push(...itemsOf(fieldsOf(data.reference).items));
    for (const payload of payloadsOf(data.commands, CARD_HEADER))
      this.#directives.push({ header: CARD_HEADER, payload });
  }

  #publish(origin?: string): void {
    // Cancels the waiting publish, which this one makes redundant. It also keeps a timer from
    // firing after the end.
    clearTimeout(this.#timer);
    this.#timer = undefined;
    const { topics, uid, topic, interactionId, taskId, query } = this.#options;
    // Answers to cards are not part of this object's state. They are read back from the stored
    // turn and put into the new snapshot, which is otherwise built from this object's fields
    // alone.
    const stored = topics.find(uid, topic.conv_id)?.interactions.find((turn) => turn.task_id === taskId);
    const answers = stored?.response.directives.filter((directive) => hasHeader(directive, CARD_ANSWER_HEADER)) ?? [];
    const payload = {
      streamingText: this.#text,
      reasoningText: this.#reasoning,
      isStart: !stored,
      isFinal: this.isEnded,
      stepInfo: this.isEnded ? '' : this.#step,
      reference: { items: this.#references },
    };
    const interaction = {
      sync_interaction_id: interactionId,
      task_id: taskId,
      status: this.#endStatus ?? INTERACTION_STATUS.normal,
      query: { content: query },
      response: {
        content: '',
        directives: [...answers, { header: STREAMING_TEXT_HEADER, payload }, ...this.#directives],
      },
    };
    topics.record(uid, { conv_id: topic.conv_id }, interaction, origin);
  }
}

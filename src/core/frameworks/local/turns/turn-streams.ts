import type { E2aResponseFrame } from '../link/frames.ts';

/** One streaming request of a turn: the question, or a resumption after an answer. */
export interface TurnStream {
  readonly requestId: string;
  /** The question that a resumption answers. The agent may respond under this id instead. */
  readonly interruptId?: string;
  isOpen: boolean;
  /** The id under which the agent sent this stream's events, once it has sent any. */
  respondsUnder?: string;
  hasText?: boolean;
  /** An event that had the answer, for a final frame that has none. */
  answer?: E2aResponseFrame;
  /** A final frame that arrived while a later stream was live. */
  heldFinal?: E2aResponseFrame;
}

/** The streams of one turn, oldest first. Only the live one, the last, can end the turn. */
export class TurnStreams {
  #streams: TurnStream[] = [];

  get live(): TurnStream | undefined {
    return this.#streams.at(-1);
  }

  open(requestId: string, interruptId?: string): TurnStream {
    const stream = { requestId, interruptId, isOpen: true };
    this.#streams.push(stream);
    return stream;
  }

  /** Removes a stream whose request could not be sent. */
  withdraw(stream: TurnStream): void {
    this.#streams = this.#streams.filter((other) => other !== stream);
  }

  find(id: string): TurnStream | undefined {
    return this.#streams.findLast(({ requestId, interruptId }) => requestId === id || interruptId === id);
  }

  /** Records an event, and returns its stream. An event under an unknown id counts for the live stream. */
  noteEvent(id: string): TurnStream | undefined {
    const stream = this.find(id) ?? this.live;
    if (stream) stream.respondsUnder = id === stream.interruptId ? id : (stream.respondsUnder ?? stream.requestId);
    return stream;
  }

  /** The ids that an interrupt has to name. */
  openIds(): string[] {
    const open = this.#streams.filter(({ isOpen }) => isOpen);
    return [...new Set(open.flatMap(({ requestId, respondsUnder }) => [requestId, respondsUnder ?? requestId]))];
  }

  closeAll(): void {
    for (const stream of this.#streams) stream.isOpen = false;
  }

  /** Takes a final frame. Returns the live stream's final frame, or undefined while the turn's result is outstanding. */
  finish(last: E2aResponseFrame, hasOutcome: (frame: E2aResponseFrame) => boolean): E2aResponseFrame | undefined {
    const stream = this.find(last.requestId);
    if (!stream?.isOpen) return undefined;
    const frame = stream.answer && !hasOutcome(last) ? { ...last, result: stream.answer.result } : last;
    // Under the interrupt id, a bare final frame may only close the question while the resumption goes on.
    const carriesStream = stream.respondsUnder === frame.requestId || hasOutcome(frame);
    if (frame.requestId !== stream.requestId && !carriesStream) return undefined;
    stream.isOpen = false;
    stream.heldFinal = frame;

    for (let live = this.live; live?.heldFinal; live = this.live) {
      const final = live.heldFinal;
      const previous = this.#streams.at(-2);
      live.heldFinal = undefined;
      // A resumption that ends without any content was only acknowledged: its result comes on the earlier stream.
      const isDeferred = !live.respondsUnder && !hasOutcome(final) && (previous?.isOpen || previous?.heldFinal);
      if (!isDeferred) return final;
      this.#streams.pop();
    }
    return undefined;
  }
}

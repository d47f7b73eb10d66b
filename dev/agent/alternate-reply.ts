import { randomUUID } from 'node:crypto';
import { type Fields, fieldsOf } from '#shared/lib/fields';
import { describeFailure, Reply } from './reply.ts';
import type { AskedQuestion } from './tool.ts';

interface QuestionEvent {
  request_id: string;
  source: string;
  questions: AskedQuestion[];
}

/** Replies in the alternate dialect. */
export class AlternateReply extends Reply {
  /** The events of a resumed turn are sent under the question's ID. Only the final frame uses the request's. */
  #eventId = this.requestId;
  /** Files are delivered after the turn's final frame. */
  #files: object[] = [];

  /** Some models number their calls anew in each response. */
  override nameCall(index: number): string {
    return `call_${index}`;
  }

  override event(event_type: string, data: object): void {
    const session_id = this.sessionId;
    if (event_type === 'chat.file') {
      this.#files.push(data);
    } else if (event_type === 'chat.ask_user_question') {
      this.#unprompted({ body: { payload: { ...reword(data as QuestionEvent), event_type, session_id } } });
    } else if (event_type.startsWith('team.')) {
      this.#unprompted({ session_id, body: { event_type, payload: data } });
    } else {
      this.frame({
        request_id: this.#eventId,
        body: { payload: { ...rewordEvent(event_type, data as Fields), event_type } },
      });
    }
  }

  /** The stream stays open, so its final frame arrives when the next stream is already live. */
  override pause(): void {}

  override takeOver(previous: Reply, questionId: string): void {
    super.takeOver(previous, questionId);
    this.#eventId = questionId;
    if (#files in previous) this.#files = previous.#files;
  }

  override finishTurn(_turnId: string, text: string): void {
    const message = { parts: [{ type: 'output_text', text }] };
    this.finish({ event_type: 'chat.final', message_id: randomUUID(), message });
    this.#deliverFiles();
  }

  override failTurn(error: unknown): void {
    const { code, message, status } = describeFailure(error);
    if (code === 'cancelled') {
      this.end({ status: 'failed', body: { payload: { code: ' Cancelled ', error: message } } });
    } else if (status === undefined) {
      this.finish({ event_type: 'chat.error', error_message: message, message, code });
    } else {
      const payload = { code, message, error: message, session_id: this.sessionId };
      this.#unprompted({ is_final: true, body: { code: 'chat.error', payload } });
    }
    this.#deliverFiles();
  }

  override fail(error: unknown): void {
    const details = describeFailure(error);
    this.end({ response_kind: 'e2a.error', body: { message: details.message, details } });
  }

  protected override header(): object {
    return { ...super.header(), session_id: undefined };
  }

  #deliverFiles(): void {
    for (const delivery of this.#files.splice(0)) {
      this.#unprompted({ body: { event_type: 'chat.file', delta: { ...delivery, session_id: this.sessionId } } });
    }
  }

  /** Sends a frame under an ID that the app has never seen: only its `session_id` tells where it belongs. */
  #unprompted(fields: object): void {
    this.send({ ...this.header(), request_id: randomUUID(), ...fields });
  }
}

/** Text has another name, a tool call is the event itself, and a result is a record of its own. */
function rewordEvent(type: string, data: Fields): object {
  switch (type) {
    case 'chat.delta':
    case 'chat.reasoning': {
      const { text, ...event } = data;
      return { ...event, content: text };
    }
    case 'chat.tool_call': {
      const { tool_call, ...event } = data;
      const { name, tool_call_id, arguments: args, display_name } = fieldsOf(tool_call);
      return { ...event, tool_name: name, tool_id: tool_call_id, args: JSON.stringify(args), display_name };
    }
    case 'chat.tool_result': {
      const { tool_name, tool_call_id, result, is_error, raw_output, ...event } = data;
      return {
        ...event,
        raw_output: JSON.stringify(raw_output),
        tool_result: { tool_name, tool_call_id, result, success: !is_error },
      };
    }
    default:
      return data;
  }
}

/** An approval names no source and offers no options; fields take their other spellings. */
function reword({ request_id, source, questions }: QuestionEvent): object {
  if (source === 'permission_interrupt') {
    return {
      request_id,
      questions: questions.map(({ header, question, tool_name, tool_call_id, tool_args }) => ({
        header,
        question,
        toolName: tool_name,
        toolCallId: tool_call_id,
        toolArgs: JSON.stringify(tool_args),
      })),
    };
  }
  return {
    request_id,
    source,
    questions: questions.map(({ multi_select, options, ...question }) => ({
      ...question,
      allow_multiple: multi_select,
      options: options?.map(({ label, description }) => ({ value: label, description })),
    })),
  };
}

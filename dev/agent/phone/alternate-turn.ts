import { type Fields } from '#shared/lib/fields';
import { PhoneTurn } from './phone-turn.ts';

/** Replies to the phone in the alternate dialect. */
export class AlternatePhoneTurn extends PhoneTurn {
  /** The rest of the turn is sent under the ID of the answer. */
  override answer(payload: Fields, taskId: string): void {
    this.replyTaskId = taskId;
    super.answer(payload, taskId);
  }

  /** Each piece repeats the answer so far, and has no kind. */
  protected override sendText(): void {
    this.sendArtifact([{ text: this.text }], {});
  }

  protected override sendReasoning(text: string): void {
    this.sendArtifact([{ kind: 'reasoningText', text }], { append: true });
  }

  /** The status alone tells that a call has failed. */
  protected override sendTool({ id, displayName, isError: _, ...call }: Fields): void {
    const tool_call = { ...call, tool_call_id: id, display_name: displayName };
    this.sendArtifact([{ kind: 'data', data: { tool_call } }], {});
  }

  protected override sendCard(part: object): void {
    this.sendStatus('input-required', [part], false);
  }

  protected override sendEnd(): void {
    this.sendStatus('completed');
  }

  protected override sendFailure(reason: string): void {
    this.sendStatus('failed', [{ kind: 'text', text: reason }]);
  }
}

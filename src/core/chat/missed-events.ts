import { join } from 'node:path';
import { type Log, StateFile, type UserArea, type UserScope, recordsFormat } from '#core/base';
import type { RoundCostPush } from '#shared/account/billing';
import type { ConversationListing, MissedMark, MissedTurn } from '#shared/chat/chat';
import type { TaskNotice } from '#shared/cron/cron';
import { isFields } from '#shared/lib/fields';

type Mark = Omit<MissedMark, 'conversationId'>;

const MARKS = recordsFormat({ parse: (value) => (isFields(value) ? (value as unknown as Mark) : undefined) });

interface MissedEventsDeps {
  log: Pick<Log, 'warn'>;
  windowCount(): number;
}

/** What the next window has to learn, because there was none when it happened. It gets everything once. */
export class MissedEvents implements UserArea {
  readonly #deps: MissedEventsDeps;
  /** Stored, because the computer may be switched off before there is a window. */
  #marks: StateFile<ReadonlyMap<string, Mark>> | undefined;
  #costs: RoundCostPush[] = [];
  #turns: MissedTurn[] = [];
  #notices: TaskNotice[] = [];

  constructor(deps: MissedEventsDeps) {
    this.#deps = deps;
  }

  async enter({ root }: UserScope): Promise<void> {
    const texts = { readFailure: '未读标记读取失败', writeFailure: '未读标记保存失败' };
    this.#marks = new StateFile(join(root, 'missed-marks.json'), MARKS, { log: this.#deps.log, ...texts });
    await this.#marks.open();
  }

  async leave(): Promise<void> {
    const marks = this.#marks;
    this.#marks = undefined;
    this.#costs = [];
    this.#turns = [];
    this.#notices = [];
    await marks?.close();
  }

  /** Adds to what is known of the conversation. */
  noteMark(conversationId: string, mark: Mark): void {
    if (this.#hasWindow()) return;
    this.#marks?.note((marks) => new Map(marks).set(conversationId, { ...marks.get(conversationId), ...mark }));
  }

  noteCost(cost: RoundCostPush): void {
    if (!this.#hasWindow()) this.#costs.push(cost);
  }

  noteTurn(turn: MissedTurn): void {
    if (!this.#hasWindow()) this.#turns.push(turn);
  }

  /** Also kept while there is a window, which may still be opening. */
  noteTask(notice: TaskNotice): void {
    this.#notices.push(notice);
  }

  takeNotices(): TaskNotice[] {
    return this.#notices.splice(0);
  }

  take(): Pick<ConversationListing, 'missedMarks' | 'missedCosts' | 'missedTurns'> {
    const missedMarks = this.#takeMarks();
    const missedCosts = this.#costs.splice(0);
    const missedTurns = this.#turns.splice(0);
    return {
      ...(missedMarks.length > 0 && { missedMarks }),
      ...(missedCosts.length > 0 && { missedCosts }),
      ...(missedTurns.length > 0 && { missedTurns }),
    };
  }

  #hasWindow(): boolean {
    return this.#deps.windowCount() > 0;
  }

  #takeMarks(): MissedMark[] {
    const taken = this.#marks?.state;
    if (!taken?.size) return [];
    // Others may turn up if the file couldn't be read until now.
    this.#marks?.note((marks) => new Map([...marks].filter(([id]) => !taken.has(id))));
    return [...taken].map(([conversationId, mark]) => ({ conversationId, ...mark }));
  }
}

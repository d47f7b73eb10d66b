import { join } from 'node:path';
import { type Log, StateFile, type UserArea, type UserScope, recordsFormat } from '#core/base';
import type { RoundCostPush } from '#shared/account/billing';
import type { ConversationListing, MissedMark, MissedTurn } from '#shared/chat/chat';
import type { TaskNotice } from '#shared/cron/cron';
import { isFields } from '#shared/lib/fields';

type Mark = Omit<MissedMark, 'conversationId'>;
type Records<T> = StateFile<ReadonlyMap<string, T>>;

export interface MissedEventsDeps {
  log: Pick<Log, 'warn'>;
  /** Adds a listener that is called whenever the page is reloaded, replaced or closed. */
  onPageGone(listener: () => void): void;
}

/** What the next page has to learn, because none was following when it happened. It gets everything once. */
export class MissedEvents implements UserArea {
  readonly #deps: MissedEventsDeps;
  /** These two are stored, because the computer may be switched off before there is a window. */
  #marks: Records<Mark> | undefined;
  #costs: Records<RoundCostPush> | undefined;
  #turns: MissedTurn[] = [];
  #notices: TaskNotice[] = [];
  /** A page follows once it has taken what it missed. While it is opening or signing in, it drops the events that it gets. */
  #page = { isFollowing: false };

  constructor(deps: MissedEventsDeps) {
    this.#deps = deps;
    deps.onPageGone(() => (this.#page = { isFollowing: false }));
  }

  async enter({ root }: UserScope): Promise<void> {
    const { log } = this.#deps;
    this.#marks = recordsFile(join(root, 'missed-marks.json'), '未读标记', log);
    this.#costs = recordsFile(join(root, 'missed-costs.json'), '积分记录', log);
    await Promise.all([this.#marks.open(), this.#costs.open()]);
  }

  async leave(): Promise<void> {
    const files = [this.#marks, this.#costs];
    this.#page = { isFollowing: false };
    this.#marks = undefined;
    this.#costs = undefined;
    this.#turns = [];
    this.#notices = [];
    await Promise.all(files.map((file) => file?.close()));
  }

  /** Adds to what is known of the conversation. */
  noteMark(conversationId: string, mark: Mark): void {
    if (!this.#page.isFollowing) this.#keepMark(conversationId, mark);
  }

  /** For a turn that ended with an earlier run of the application. No page has followed it, so the next listing tells. */
  noteBrokenOff(conversationId: string): void {
    this.#keepMark(conversationId, { mark: 'failed' });
  }

  noteCost(cost: RoundCostPush): void {
    if (!this.#page.isFollowing) this.#costs?.note((costs) => new Map(costs).set(cost.interactionId, cost));
  }

  noteTurn(turn: MissedTurn): void {
    if (!this.#page.isFollowing) this.#turns.push(turn);
  }

  /** Always kept, because a page asks for these at a time of its own. */
  noteTask(notice: TaskNotice): void {
    this.#notices.push(notice);
  }

  takeNotices(): TaskNotice[] {
    return this.#notices.splice(0);
  }

  /** Adds what the page has missed to the listing that it waits for. If it goes meanwhile, the next one gets that. */
  async addTo(reading: Promise<ConversationListing>): Promise<ConversationListing> {
    const page = this.#page;
    const listing = await reading;
    return page === this.#page ? { ...listing, ...this.take() } : listing;
  }

  take(): Pick<ConversationListing, 'missedMarks' | 'missedCosts' | 'missedTurns'> {
    this.#page.isFollowing = true;
    const missedMarks = takeAll(this.#marks).map(([conversationId, mark]) => ({ conversationId, ...mark }));
    const missedCosts = takeAll(this.#costs).map(([, cost]) => cost);
    const missedTurns = this.#turns.splice(0);
    return {
      ...(missedMarks.length > 0 && { missedMarks }),
      ...(missedCosts.length > 0 && { missedCosts }),
      ...(missedTurns.length > 0 && { missedTurns }),
    };
  }

  #keepMark(conversationId: string, mark: Mark): void {
    this.#marks?.note((marks) => new Map(marks).set(conversationId, { ...marks.get(conversationId), ...mark }));
  }
}

function recordsFile<T>(path: string, name: string, log: Pick<Log, 'warn'>): Records<T> {
  const format = recordsFormat({ parse: (value) => (isFields(value) ? (value as T) : undefined) });
  return new StateFile(path, format, { log, readFailure: `${name}读取失败`, writeFailure: `${name}保存失败` });
}

function takeAll<T>(file: Records<T> | undefined): [string, T][] {
  const taken = file?.state;
  if (!taken?.size) return [];
  // Others may turn up if the file couldn't be read until now.
  file?.note((records) => new Map([...records].filter(([id]) => !taken.has(id))));
  return [...taken];
}

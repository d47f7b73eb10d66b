import { appendFileSync, existsSync, readFileSync } from 'node:fs';
import { parseJson } from '#shared/lib/json';
import { CANCELLED_TOOL_RESULT, type AgentRecord, type AgentRecordType } from './agent-record.ts';
import { log } from './log.ts';

/** A line that appends text to the previous record, so streamed text is saved chunk by chunk. */
interface Continuation {
  more: string;
}

const ENDS: ReadonlySet<AgentRecordType> = new Set(['chat.final', 'chat.error', 'chat.aborted']);

/** Append-only log of a conversation's records, so a killed agent loses nothing it has already sent. */
export class RecordLog {
  readonly records: AgentRecord[] = [];
  readonly #path: string;

  constructor(path: string) {
    this.#path = path;
    if (!existsSync(path)) return;
    const text = readFileSync(path, 'utf8');
    for (const line of text.split('\n')) if (line) this.#loadLine(line);
    // Terminate a truncated last line so it doesn't corrupt the next record.
    if (text && !text.endsWith('\n')) appendFileSync(path, '\n');
    this.#closeLostTurn();
  }

  startTurn(turnId: string, query: string): void {
    this.#append({ id: `${turnId}:user`, role: 'user', event_type: 'chat.user', content: query });
  }

  appendToTurn(turnId: string, type: AgentRecordType, fields: Partial<AgentRecord>): void {
    const id = `${turnId}:assistant#b${this.records.length}`;
    this.#append({ id, role: 'assistant', event_type: type, ...fields });
  }

  /** Appends text to the last record. */
  extend(text: string): void {
    this.#write({ more: text } satisfies Continuation);
    const last = this.records.at(-1);
    if (last) last.content = (last.content ?? '') + text;
  }

  #append(record: Omit<AgentRecord, 'timestamp'>): void {
    // Keep timestamps monotonic even if the clock is set back.
    const timestamp = Math.max(Date.now() / 1000, this.records.at(-1)?.timestamp ?? 0);
    const full: AgentRecord = { ...record, timestamp };
    this.#write(full);
    this.records.push(full);
  }

  #write(line: object): void {
    appendFileSync(this.#path, `${JSON.stringify(line)}\n`);
  }

  #loadLine(line: string): void {
    const value = parseJson(line) as AgentRecord | Continuation | undefined;
    if (typeof value !== 'object' || !value) log(`skipped a damaged line of ${this.#path}`);
    else if (!('more' in value)) this.records.push(value);
    else if (this.records.length) this.records.at(-1)!.content += value.more;
  }

  #closeLostTurn(): void {
    const last = this.records.at(-1);
    if (!last || ENDS.has(last.event_type)) return;
    const turn = last.id.replace(/:(user|assistant#b\d+)$/, '');
    if (last.tool_call) {
      const { name, tool_call_id } = last.tool_call;
      this.appendToTurn(turn, 'chat.tool_result', { tool_name: name, tool_call_id, result: CANCELLED_TOOL_RESULT });
    }
    this.appendToTurn(turn, 'chat.error', { content: '助手在这一轮中意外退出' });
  }
}

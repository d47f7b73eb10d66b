import { randomUUID } from 'node:crypto';
import { appendFileSync, existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Persona } from './expert-packages.ts';
import type { Session } from './sessions.ts';

const HISTORY_PAGE = 3;

interface TeamRecord {
  event_type: string;
  event: { type: string; task_id?: string; member_id?: string; new_status?: string };
  /** Seconds since the epoch. */
  timestamp: number;
}

const LEADER = 'leader';

type Emit = (eventType: string, event: object) => void;

/** A team in a conversation. Each request is a task of the first member, and the leader may assign further ones. */
export class Team {
  readonly #path: string;
  readonly #members: Persona[];
  readonly #worker: Persona;

  constructor(session: Session, members: Persona[]) {
    this.#path = historyPath(session);
    this.#members = members;
    this.#worker = members.find(({ id }) => id !== LEADER)!;
  }

  get worker(): string {
    return this.#worker.id;
  }

  member(id: string): Persona | undefined {
    return this.#members.find((member) => member.id === id && id !== LEADER);
  }

  /** Starts a round. Call the returned function when the turn ends, whether it succeeded or not. */
  begin(title: string, emit: Emit): (isDone: boolean) => void {
    const end = this.assign(this.worker, title, emit);
    return (isDone) => {
      end(isDone);
      if (isDone) this.#record(emit, 'team.completed', '');
    };
  }

  /** Reports that a member waits for the user. Call the returned function when the member goes on. */
  pause(member_id: string, emit: Emit): () => void {
    this.#setStatus(emit, member_id, 'PAUSED');
    return () => this.#setStatus(emit, member_id, 'RUNNING');
  }

  /** Starts a member's task. Call the returned function when it ends, with the member's reply if there is one. */
  assign(member_id: string, title: string, emit: Emit): (isDone: boolean, reply?: string) => void {
    const task = { task_id: randomUUID(), title, assignee: member_id };
    this.#record(emit, 'team.task', 'created', { ...task, status: 'in_progress' });
    this.#setStatus(emit, member_id, 'RUNNING');
    return (isDone, content) => {
      if (content) this.#record(emit, 'team.message', 'sent', { from_member: member_id, to_member: LEADER, content });
      this.#record(emit, 'team.task', 'updated', { ...task, status: isDone ? 'completed' : 'pending' });
      this.#setStatus(emit, member_id, isDone ? 'COMPLETED' : 'PAUSED');
    };
  }

  #setStatus(emit: Emit, member_id: string, new_status: string): void {
    this.#record(emit, 'team.member', 'status_changed', { member_id, new_status });
  }

  #record(emit: Emit, eventType: string, action: string, fields: object = {}): void {
    const event = { type: action ? `${eventType}.${action}` : eventType, ...fields };
    appendFileSync(this.#path, `${JSON.stringify({ event_type: eventType, event, timestamp: Date.now() / 1000 })}\n`);
    emit(eventType, event);
  }

  status(): object {
    const events = readHistory(this.#path).map(({ event }) => event);
    const tasks = new Map(events.flatMap((event) => (event.task_id ? [[event.task_id, event] as const] : [])));
    return {
      team_id: 'team',
      members: this.#members.map(({ id, name }) => ({
        member_id: id,
        name,
        role: id === LEADER ? 'leader' : 'member',
        status: events.findLast(({ member_id }) => member_id === id)?.new_status ?? 'idle',
      })),
      tasks: [...tasks.values()],
    };
  }

  static history(session: Session, cursor: number): object {
    const records = readHistory(historyPath(session));
    const next = cursor + HISTORY_PAGE;
    return { records: records.slice(cursor, next), next_cursor: next, has_more: next < records.length };
  }
}

function historyPath(session: Session): string {
  return join(session.folder, 'team.jsonl');
}

function readHistory(path: string): TeamRecord[] {
  if (!existsSync(path)) return [];
  const lines = readFileSync(path, 'utf8').split('\n').filter(Boolean);
  return lines.map((line) => JSON.parse(line) as TeamRecord);
}

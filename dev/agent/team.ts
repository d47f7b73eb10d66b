import { randomUUID } from 'node:crypto';
import { appendFileSync, existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Session } from './sessions.ts';

const HISTORY_PAGE = 3;

interface TeamRecord {
  event_type: string;
  event: { type: string; task_id?: string; member_id?: string; new_status?: string };
  /** Seconds since the epoch. */
  timestamp: number;
}

export interface TeamMember {
  id: string;
  name: string;
  role: 'lead' | 'member';
}

/** Simulates a team in a conversation: the leader assigns each request to one member. */
export class Team {
  readonly #path: string;
  readonly #members: TeamMember[];
  readonly #worker: TeamMember;

  constructor(session: Session, members: TeamMember[]) {
    this.#path = historyPath(session);
    this.#members = members;
    this.#worker = members.find(({ role }) => role === 'member')!;
  }

  get worker(): string {
    return this.#worker.id;
  }

  /** Starts a team task. Call the returned function when the turn ends, whether it succeeded or not. */
  begin(title: string, emit: (eventType: string, event: object) => void): (isDone: boolean) => void {
    const record = (eventType: string, action: string, fields: object = {}) => {
      const event = { type: action ? `${eventType}.${action}` : eventType, ...fields };
      appendFileSync(this.#path, `${JSON.stringify({ event_type: eventType, event, timestamp: Date.now() / 1000 })}\n`);
      emit(eventType, event);
    };
    const task = { task_id: randomUUID(), title, assignee: this.worker };
    const member = (new_status: string) =>
      record('team.member', 'status_changed', { member_id: this.worker, new_status });
    record('team.task', 'created', { ...task, status: 'in_progress' });
    member('RUNNING');
    return (isDone) => {
      record('team.task', 'updated', { ...task, status: isDone ? 'completed' : 'pending' });
      member(isDone ? 'COMPLETED' : 'PAUSED');
      if (isDone) record('team.completed', '');
    };
  }

  status(): object {
    const events = readHistory(this.#path).map(({ event }) => event);
    const tasks = new Map(events.flatMap((event) => (event.task_id ? [[event.task_id, event] as const] : [])));
    return {
      team_id: 'team',
      members: this.#members.map(({ id, name, role }) => ({
        member_id: id,
        name,
        role: role === 'lead' ? 'leader' : 'member',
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

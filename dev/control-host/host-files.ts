import { appendFileSync, existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

export type HostMode =
  | 'normal'
  | 'wrong-id'
  | 'expired-token'
  | 'refuse'
  | 'no-answer'
  /** Exits with code 3, as if another host held the lock. */
  | 'locked'
  | 'probe-fails';

export interface HostEvent {
  type: 'listening' | 'rejected' | 'mint' | 'session-stop' | 'child-sessions-enabled';
  pid: number;
  [detail: string]: unknown;
}

/** The files next to the host, through which tests steer and watch it. */
export class HostFiles {
  readonly #dir: string;

  constructor(dir: string) {
    this.#dir = dir;
  }

  get mode(): HostMode {
    return (this.#read('mode') || 'normal') as HostMode;
  }

  set mode(mode: HostMode) {
    writeFileSync(join(this.#dir, 'mode'), mode);
  }

  events(type: HostEvent['type']): HostEvent[] {
    const lines = this.#read('events.jsonl').split('\n').filter(Boolean);
    return lines.map((line) => JSON.parse(line) as HostEvent).filter((event) => event.type === type);
  }

  record(type: HostEvent['type'], details: object = {}): void {
    appendFileSync(join(this.#dir, 'events.jsonl'), `${JSON.stringify({ type, pid: process.pid, ...details })}\n`);
  }

  #read(name: string): string {
    return existsSync(join(this.#dir, name)) ? readFileSync(join(this.#dir, name), 'utf8') : '';
  }
}

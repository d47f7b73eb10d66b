/*
 * Receives files in consecutive ranges. open checks the request and creates an empty file with a
 * session, handle takes each range or a cancellation, and the last range passes the finished file
 * to the user's drive. The session's received count decides where the next range may start, and
 * queued faults can disturb a range before or after it is stored.
 */
import { randomUUID } from 'node:crypto';
import { createWriteStream, existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { join } from 'node:path';
import { finished, pipeline } from 'node:stream/promises';
import type { Fields } from '#shared/lib/fields';
import { sendJson } from '../http.ts';
import type { DriveControl } from './control.ts';
import { DriveError, injected, invalid, notFound, spaceFull } from './errors.ts';
import { throttle } from './throttle.ts';
import type { DriveEntry, UserDrive } from './user-drive.ts';

const BUFFER_BYTES = 1024 * 1024;

interface Session {
  drive: UserDrive;
  file: string;
  parent: string;
  fileName: string;
  size: number;
  overwrite: boolean;
  received: number;
  /** Kept, so that a repeated last range gets the same reply. */
  stored?: DriveEntry;
}

export class UploadSessions {
  readonly #dir: string;
  readonly #control: () => DriveControl;
  readonly #sessions = new Map<string, Session>();

  constructor(dir: string, control: () => DriveControl) {
    this.#dir = dir;
    this.#control = control;
    // Sessions live only in memory, so files left by an earlier run belong to none and are
    // cleared.
    rmSync(dir, { recursive: true, force: true });
  }

  /** Returns the session's id. */
  open(drive: UserDrive, { fileName, parentFolder, size, overwrite }: Fields): string {
    const [parent] = [parentFolder].flat();
    if (typeof fileName !== 'string' || typeof parent !== 'string' || typeof size !== 'number' || size < 0)
      throw invalid();
    const replaced = drive.checkName(parent, fileName, overwrite === true);
    // A replaced file's size is given back first: with capacity 100, 90 used and a file of 30
    // replaced by 35, 95 fits.
    if (drive.usedSpace - (replaced?.size ?? 0) + size > this.#control().capacity) throw spaceFull();
    const id = randomUUID();
    const file = join(this.#dir, id);
    mkdirSync(this.#dir, { recursive: true });
    // The file has to exist already, because the "r+" flag used for the ranges doesn't create it.
    writeFileSync(file, '');
    this.#sessions.set(id, { drive, file, parent, fileName, size, overwrite: overwrite === true, received: 0 });
    return id;
  }

  async handle(drive: UserDrive, id: string, request: IncomingMessage, response: ServerResponse): Promise<void> {
    const session = this.#sessions.get(id);
    // An unknown id and another user's session get the same answer.
    if (session?.drive !== drive) throw notFound();
    if (request.method === 'DELETE') {
      this.#sessions.delete(id);
      rmSync(session.file, { force: true });
      return void response.writeHead(204).end();
    }

    const fault = this.#control().nextRangeFaults.shift();
    // The body is read and dropped, but no reply is ever sent.
    if (fault === 'silent') return void request.resume();
    if (fault === 'cut') return void response.destroy();
    if (fault === 'full') throw spaceFull();
    if (typeof fault === 'number') throw injected(fault);
    await this.#receive(session, request);
    if (fault === 'lost-reply') return void response.destroy();
    const { stored, received } = session;
    if (stored) sendJson(response, 200, { id: stored.id, fileName: stored.fileName, size: stored.size });
    else sendJson(response, 202, { received });
  }

  async #receive(session: Session, request: IncomingMessage): Promise<void> {
    const range = /^bytes (?:(\d+)-(\d+)|\*)\/(\d+)$/.exec(request.headers['content-range'] ?? '');
    const [start, end] = [Number(range?.[1] ?? 0), Number(range?.[2] ?? -1) + 1];
    if (Number(range?.[3]) !== session.size || start > session.received || end < start || end > session.size) {
      throw new DriveError(416, 'RANGE_INVALID');
    }
    // The file already belongs to the drive, so a repeated range is drained without being written.
    if (session.stored) return finished(request.resume());

    // A range that breaks off may already have overwritten what followed its start.
    session.received = start;
    const output = createWriteStream(session.file, { flags: 'r+', start, highWaterMark: BUFFER_BYTES });
    await pipeline(request, throttle(this.#control), output);
    // The count still stands at the range's start here, so the client can send it again from
    // there.
    if (output.bytesWritten !== end - start) throw new DriveError(400, 'RANGE_LENGTH_MISMATCH');
    session.received = end;
    // The upload was cancelled meanwhile.
    if (!existsSync(session.file)) throw notFound();
    if (end === session.size)
      session.stored = session.drive.adopt(session.file, session.parent, session.fileName, session.overwrite);
  }
}

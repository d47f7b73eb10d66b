/*
 * Keeps conversations as folders below one root in the workspace, each with a metadata file and a
 * record log. The store reads the metadata into a map once, at construction; afterwards lookups
 * and listings use that map, not the disk. Changes to a session go through its `update`, which
 * alters the shared metadata object and rewrites the file, so the store's listing shows them at
 * once.
 */
import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { AGENT_SESSIONS_DIR, SESSION_METADATA_FILE } from '#shared/agent/agent-files';
import { ZarnError } from '#shared/lib/errors';
import { log } from './log.ts';
import { RecordLog } from './record-log.ts';
import { renameWhenFree, replaceFile } from './rename.ts';

/** Contents of a conversation's "metadata.json". Timestamps are in epoch seconds. */
export interface SessionMetadata {
  session_id: string;
  title: string;
  channel_id?: string;
  created_at: number;
  updated_at: number;
  last_message_at?: number;
  last_user_message_at?: number;
  last_message_text?: string;
  devu_mode?: string;
  expert_id?: string;
  expert_type?: 'agent' | 'team';
  team_name?: string;
  last_expert_id?: string;
  was_expert_type?: 'agent' | 'team';
  cron_id?: string;
  project_dir?: string;
}

const PREVIEW_LENGTH = 200;

export class Session {
  readonly folder: string;
  readonly metadata: SessionMetadata;
  #log: RecordLog | undefined;

  constructor(folder: string, metadata: SessionMetadata) {
    this.folder = folder;
    this.metadata = metadata;
  }

  get log(): RecordLog {
    // Created on first access and then reused, so a session has one log object and listing
    // sessions opens none.
    this.#log ??= new RecordLog(join(this.folder, 'records.jsonl'));
    return this.#log;
  }

  /** Creates the working directory for a conversation that has no project folder. */
  makeFilesFolder(): string {
    const folder = join(this.folder, 'files');
    mkdirSync(folder, { recursive: true });
    return folder;
  }

  update(changes: Partial<SessionMetadata>): void {
    // `updated_at` comes last, so a value in `changes` can't override it. Even an empty update
    // moves the session to the top of the list.
    Object.assign(this.metadata, changes, { updated_at: Date.now() / 1000 });
    // This also restores a folder that was deleted, so the conversation can continue.
    replaceFile(join(this.folder, SESSION_METADATA_FILE), JSON.stringify(this.metadata, null, 2));
  }

  noteMessage(text: string, byUser: boolean): void {
    const now = Date.now() / 1000;
    // With `byUser` false the spread adds nothing, so `last_user_message_at` keeps the time of the
    // user's previous message.
    this.update({
      last_message_at: now,
      last_message_text: text.slice(0, PREVIEW_LENGTH),
      ...(byUser && { last_user_message_at: now }),
    });
  }
}

/** Stores the conversations of a workspace. */
export class SessionStore {
  readonly #root: string;
  readonly #sessions = new Map<string, Session>();

  constructor(workspace: string) {
    this.#root = join(workspace, AGENT_SESSIONS_DIR);
    mkdirSync(this.#root, { recursive: true });
    // Names with a leading dot include the ".deleted-" folders of interrupted removals, which must
    // not come back as sessions.
    for (const name of readdirSync(this.#root)) if (!name.startsWith('.')) this.#load(name);
  }

  create(id: string, metadata: Partial<SessionMetadata>): Session {
    // The ID is used as a folder name.
    if (!/^[\w-]{1,128}$/.test(id)) throw new ZarnError('会话标识无效', 'INVALID_SESSION');
    const folder = join(this.#root, id);
    const now = Date.now() / 1000;
    // The fixed fields follow the caller's metadata, so the ID always equals the folder name and
    // both timestamps start equal.
    const session = new Session(folder, { title: '', ...metadata, session_id: id, created_at: now, updated_at: now });
    // Writes the metadata file; without it, the next start would not find the session.
    session.update({});
    this.#sessions.set(id, session);
    return session;
  }

  get(id: string): Session | undefined {
    return this.#sessions.get(id);
  }

  /** Most recently updated first. */
  list(): SessionMetadata[] {
    return [...this.#sessions.values()].map((session) => session.metadata).sort((a, b) => b.updated_at - a.updated_at);
  }

  delete(id: string): void {
    const session = this.#sessions.get(id);
    this.#sessions.delete(id);
    if (!session || !existsSync(session.folder)) return;
    // Rename first, so the session stays deleted even if the removal is slow or interrupted.
    const trash = join(this.#root, `.deleted-${randomUUID()}`);
    // An ID can't contain a dot, so the trash name never collides with a session's folder.
    renameWhenFree(session.folder, trash);
    rmSync(trash, { recursive: true, force: true });
  }

  #load(name: string): void {
    const folder = join(this.#root, name);
    const path = join(folder, SESSION_METADATA_FILE);
    if (!existsSync(path)) return;
    try {
      const metadata = JSON.parse(readFileSync(path, 'utf8')) as SessionMetadata;
      // The folder name wins over the stored ID, so that `get` and the metadata agree on it.
      this.#sessions.set(name, new Session(folder, { ...metadata, session_id: name }));
    } catch {
      // One unreadable file costs only its own session; the others still load.
      log(`skipped the damaged session ${name}`);
    }
  }
}

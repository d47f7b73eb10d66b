import { existsSync, lstatSync, readFileSync, readdirSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { validConnectorId } from '#shared/connectors/ids';
import { fieldsOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import { refuse } from '../errors.ts';
import { isSkillOf } from '../package/manifest.ts';
import { atomicJson } from '../store/durable.ts';
import { readOwnerMarker } from './owner-marker.ts';

const MAX_CHANGES = 64;
const STAGE_NAME = /^\.connector-stage-[0-9a-f-]{36}$/;
const BACKUP_NAME = /^\.connector-backup-[0-9a-f-]{36}$/;

/** Names of folders in the skills folder. */
export interface SkillChange {
  name: string;
  /** The new copy. Absent if the skill leaves. */
  staged?: string;
  /** Where the old folder is set aside. Absent if there was none. */
  backup?: string;
}

interface Transaction {
  schemaVersion: 1;
  id: string;
  /** The registry entry that commits the transaction. */
  next: unknown;
  changes: SkillChange[];
}

const removeSync = (folder: string) => rmSync(folder, { recursive: true, force: true });
const isLink = (path: string) => lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink() ?? false;

/** Records an activation before it moves any folder, so that one that is interrupted can be completed or undone. */
export class ConnectorActivationJournal {
  readonly #folder: string;
  readonly #skillsDir: string;

  constructor(folder: string, skillsDir: string) {
    this.#folder = folder;
    this.#skillsDir = skillsDir;
  }

  begin(id: string, next: object, changes: SkillChange[]): void {
    atomicJson(this.#file(id), validate({ schemaVersion: 1, id, next, changes }));
  }

  finish(id: string): void {
    rmSync(this.#file(id), { force: true });
  }

  /** `running` are the connectors whose activation is still in progress. */
  recover(active: ReadonlyMap<string, object>, running: string[]): void {
    for (const file of namesIn(this.#folder).filter((name) => name.endsWith('.json'))) {
      const id = file.slice(0, -'.json'.length);
      if (running.includes(id)) continue;
      if (isLink(this.#file(id))) refuse('连接器恢复日志不能是链接');
      const transaction = validate(parseJson(readFileSync(this.#file(id), 'utf8')));
      if (transaction.id !== id) refuse('连接器恢复身份不符');
      const isCommitted = JSON.stringify(active.get(id)) === JSON.stringify(transaction.next);
      for (const change of transaction.changes.toReversed()) this.#settle(id, change, isCommitted);
      this.finish(id);
    }
    if (running.length > 0) return;
    // No journal names the copies of an activation that ended while it was still staging them.
    for (const name of namesIn(this.#skillsDir)) if (STAGE_NAME.test(name)) removeSync(join(this.#skillsDir, name));
  }

  #settle(id: string, change: SkillChange, isCommitted: boolean): void {
    const destination = join(this.#skillsDir, change.name);
    const [stage, backup] = [change.staged, change.backup].map((name) => name && join(this.#skillsDir, name));
    if ([destination, stage, backup].some((path) => path && isLink(path))) refuse('连接器恢复目标不能是链接');
    const removeOwnFolder = () => {
      if (!existsSync(destination)) return;
      if (readOwnerMarker(destination).id !== id) refuse('连接器恢复技能归属不符');
      removeSync(destination);
    };

    if (isCommitted) {
      // Without a stage the skill leaves, so a missing folder is the wanted result.
      const source = stage && [stage, backup].find((path) => path && existsSync(path));
      if (source && !existsSync(destination)) renameSync(source, destination);
      if (backup) removeSync(backup);
    } else if (backup && existsSync(backup)) {
      removeOwnFolder();
      renameSync(backup, destination);
    } else if (!backup && stage && !existsSync(stage)) {
      removeOwnFolder();
    }
    if (stage) removeSync(stage);
  }

  #file(id: string): string {
    return validConnectorId(id) ? join(this.#folder, `${id}.json`) : refuse('连接器事务身份无效');
  }
}

function namesIn(folder: string): string[] {
  return existsSync(folder) ? readdirSync(folder) : [];
}

function validate(value: unknown): Transaction {
  const { schemaVersion, id, next, changes } = fieldsOf(value);
  if (
    schemaVersion !== 1 ||
    !validConnectorId(id) ||
    !next ||
    !Array.isArray(changes) ||
    changes.length > MAX_CHANGES
  ) {
    refuse('连接器恢复事务损坏');
  }
  const fits = (name: unknown, pattern: RegExp) =>
    name === undefined || (typeof name === 'string' && pattern.test(name));
  const names = new Set<string>();
  for (const { name, staged, backup } of changes.map(fieldsOf)) {
    if (!isSkillOf(id, name) || !fits(staged, STAGE_NAME) || !fits(backup, BACKUP_NAME)) refuse('连接器恢复路径无效');
    if (names.has(name)) refuse('连接器恢复路径重复');
    names.add(name);
  }
  return value as Transaction;
}

/*
 * Keeps each user's drive as a flat index of entries by id, saved as index.json, next to content
 * files that are named by those ids. Folders exist only in the index, and the tree comes from the
 * parent ids, which end at the word "root". Additions, uploads and moves end in one write to the
 * index, which also sets the edit time, while removal deletes from it directly. Changes are only
 * scheduled for saving, so closing the drives is what flushes them.
 */
import { randomUUID } from 'node:crypto';
import { mkdirSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { extname, join } from 'node:path';
import { DRIVE_FOLDER_MIME_TYPE } from '#shared/drive/protocol';
import { Stored } from '../stored.ts';
import { invalid, notFound, sameName } from './errors.ts';

/**
 * The top folder has no entry of its own, so this id must be handled before any lookup in the
 * index.
 */
const ROOT = 'root';
const OFFICE = 'application/vnd.openxmlformats-officedocument';
const MIME_TYPES: Record<string, string> = {
  '.txt': 'text/plain',
  '.md': 'text/markdown',
  '.csv': 'text/csv',
  '.html': 'text/html',
  '.pdf': 'application/pdf',
  '.zip': 'application/zip',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.mp3': 'audio/mpeg',
  '.mp4': 'video/mp4',
  '.docx': `${OFFICE}.wordprocessingml.document`,
  '.xlsx': `${OFFICE}.spreadsheetml.sheet`,
  '.pptx': `${OFFICE}.presentationml.presentation`,
};

export interface DriveEntry {
  id: string;
  parent: string;
  fileName: string;
  mimeType: string;
  size: number;
  editedAt: number;
}

export const isFolder = ({ mimeType }: DriveEntry) => mimeType === DRIVE_FOLDER_MIME_TYPE;

/** One user's drive. Contents are stored under their ids, so that any name is safe. */
export class UserDrive {
  readonly #dir: string;
  readonly #index: Stored<Record<string, DriveEntry>>;

  constructor(dir: string) {
    this.#dir = dir;
    mkdirSync(dir, { recursive: true });
    this.#index = new Stored<Record<string, DriveEntry>>(join(dir, 'index.json'), {});
  }

  get usedSpace(): number {
    // Folders are stored with size 0, so only files count.
    return Object.values(this.#index.value).reduce((sum, { size }) => sum + size, 0);
  }

  get(id: string): DriveEntry {
    // An own-property check keeps ids such as "constructor" from resolving to members of the
    // object's prototype.
    if (!Object.hasOwn(this.#index.value, id)) throw notFound();
    return this.#index.value[id]!;
  }

  children(folderId: string): DriveEntry[] {
    if (folderId !== ROOT && !isFolder(this.get(folderId))) throw notFound();
    return Object.values(this.#index.value).filter(({ parent }) => parent === folderId);
  }

  /** Looks up a path such as "报告/周报.md". */
  find(path: string): DriveEntry | undefined {
    // Each step searches inside the folder found by the step before, starting at the root. A name
    // that doesn't exist ends the walk with undefined, but a path that goes on below a file
    // throws, because listing the children of a file does.
    let entry: DriveEntry | undefined;
    for (const name of path.split('/')) {
      entry = this.#child(entry?.id ?? ROOT, name);
      if (!entry) break;
    }
    return entry;
  }

  contentFile(id: string): string {
    return join(this.#dir, id);
  }

  addFolder(fileName: string, parent = ROOT): DriveEntry {
    this.checkName(parent, fileName);
    return this.#put({ id: randomUUID(), parent, fileName, mimeType: DRIVE_FOLDER_MIME_TYPE, size: 0 });
  }

  /** Adds a file without any check of its name or folder. For tests. */
  addFile(fileName: string, content: string | Uint8Array, parent = ROOT): DriveEntry {
    const id = randomUUID();
    writeFileSync(this.contentFile(id), content);
    return this.#putFile(id, parent, fileName);
  }

  /** Moves a completely uploaded file into the drive. */
  adopt(source: string, parent: string, fileName: string, overwrite: boolean): DriveEntry {
    // Overwriting reuses the old id, so the entry keeps its identity while its content is
    // replaced. The name is checked before the rename, so a refused upload leaves its source file
    // where it was.
    const id = this.checkName(parent, fileName, overwrite)?.id ?? randomUUID();
    renameSync(source, this.contentFile(id));
    return this.#putFile(id, parent, fileName);
  }

  /** Throws if the name can't be used. Returns the file that would be overwritten. */
  checkName(parent: string, fileName: string, overwrite = false): DriveEntry | undefined {
    if (!fileName.trim()) throw invalid();
    // This lookup also throws if the parent is unknown or is a file.
    const existing = this.#child(parent, fileName);
    if (existing && (!overwrite || isFolder(existing))) throw sameName();
    return existing;
  }

  move(entry: DriveEntry, parent: string, fileName: string): DriveEntry {
    // Walks from the target up to the root, so that a folder can't land inside itself. Moving A
    // into its own subfolder B visits B, then A, and is refused. A cycle would make this loop and
    // removal endless.
    for (let id = parent; id !== ROOT; id = this.get(id).parent) {
      if (id === entry.id) throw invalid();
    }
    // An unchanged place and name skip the check, since the entry would otherwise collide with
    // itself.
    if (parent !== entry.parent || fileName !== entry.fileName) this.checkName(parent, fileName);
    return this.#put({ ...entry, parent, fileName });
  }

  remove(entry: DriveEntry): void {
    // Children go first, because listing them needs the folder's entry to be still in the index.
    if (isFolder(entry)) for (const child of this.children(entry.id)) this.remove(child);
    // Folders have no content file, hence the force option.
    rmSync(this.contentFile(entry.id), { force: true });
    delete this.#index.value[entry.id];
    this.#index.saveSoon();
  }

  close(): void {
    this.#index.flush();
  }

  #child(parent: string, name: string): DriveEntry | undefined {
    return this.children(parent).find(({ fileName }) => fileName === name);
  }

  #putFile(id: string, parent: string, fileName: string): DriveEntry {
    // "Plan.PDF" gives ".pdf" and so application/pdf, while a name without an extension falls back
    // to the generic type. The content must already be in place, because its size is read from the
    // disk.
    const mimeType = MIME_TYPES[extname(fileName).toLowerCase()] ?? 'application/octet-stream';
    return this.#put({ id, parent, fileName, mimeType, size: statSync(this.contentFile(id)).size });
  }

  #put(entry: Omit<DriveEntry, 'editedAt'>): DriveEntry {
    this.#index.saveSoon();
    return (this.#index.value[entry.id] = { ...entry, editedAt: Date.now() });
  }
}

export class Drives {
  readonly #dir: string;
  readonly #open = new Map<string, UserDrive>();

  constructor(dir: string) {
    this.#dir = dir;
  }

  of(uid: string): UserDrive {
    // One instance per user is kept, so that two indexes never compete for the same folder.
    if (!this.#open.has(uid)) this.#open.set(uid, new UserDrive(join(this.#dir, uid)));
    return this.#open.get(uid)!;
  }

  close(): void {
    for (const drive of this.#open.values()) drive.close();
  }
}

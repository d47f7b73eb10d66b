import { isAbsolute, resolve } from 'node:path';
import { realPath, requireDrive } from '#core/base';
import { BoundedMap } from '#shared/lib/bounded-map';
import { fieldsOf } from '#shared/lib/fields';

/** "read_file" and "files__readFile", but not "read_directory". */
const READING_TOOL = /(?:^|__|[./:])read(?:_?(?:file|text|pdf))?$/i;
const PATH_NAMES = ['path', 'file_path', 'filePath', 'file'];

/** The files that the user has attached to a conversation's questions. The agent may read just these without asking. */
export class AttachedFiles {
  /** The real path of each file, by conversation and path. */
  readonly #files = new BoundedMap<Map<string, string>>();

  async note(conversationId: string, paths: readonly string[] = []): Promise<void> {
    if (paths.length === 0) return;
    const files = this.#files.get(conversationId) ?? new Map<string, string>();
    this.#files.set(conversationId, files);
    for (const path of paths) {
      const real = await realPathOf(path);
      if (real) files.set(resolve(path), real);
    }
  }

  /** Returns the attached file that a call reads, if it does nothing else. */
  fileReadBy(conversationId: string, toolName = '', args: unknown): string | undefined {
    // Numbers and switches only choose a part of the file.
    const texts = Object.entries(fieldsOf(args)).filter(
      ([, value]) => value !== null && typeof value !== 'number' && typeof value !== 'boolean',
    );
    const [name, path] = texts[0] ?? [''];
    const isRead = READING_TOOL.test(toolName) && texts.length === 1 && PATH_NAMES.includes(name);
    if (!isRead || typeof path !== 'string' || !isAbsolute(path)) return undefined;
    return this.#files.get(conversationId)?.has(resolve(path)) ? resolve(path) : undefined;
  }

  /** The agent may have put a link to another file in its place. */
  async isUnmoved(conversationId: string, path: string): Promise<boolean> {
    return this.#files.get(conversationId)?.get(path) === (await realPathOf(path));
  }
}

const realPathOf = (path: string) =>
  requireDrive(path)
    .then(() => realPath(path))
    .catch(() => undefined);

import { realpath } from 'node:fs/promises';
import { isAbsolute } from 'node:path';
import { requireDrive } from '#core/base';
import { BoundedMap } from '#shared/lib/bounded-map';
import { type Fields, fieldsOf } from '#shared/lib/fields';

/** "files__readFile" and "read_file", but not "read_directory" or "read_and_delete". */
const READING_TOOL = /(?:^|__|[./:])read(?:_?(?:file|text|pdf))?$/i;
const PATH_NAMES = ['path', 'file_path', 'filePath', 'file'];

/** The files that the user has attached to a conversation's questions, by real path. The agent may read just these. */
export class AttachedFiles {
  readonly #files = new BoundedMap<Set<string>>();

  async note(conversationId: string, paths: readonly string[] = []): Promise<void> {
    if (paths.length === 0) return;
    const files = this.#files.get(conversationId) ?? new Set();
    this.#files.set(conversationId, files);
    await Promise.all(paths.map((path) => realPathOf(path).then((real) => real && files.add(real))));
  }

  /** Returns the file that a call reads if it does nothing else, and the conversation has attached files. */
  fileReadBy(conversationId: string, toolName: string | undefined, args: unknown): string | undefined {
    if (!this.#files.has(conversationId) || !READING_TOOL.test(toolName ?? '')) return undefined;
    const [path, ...others] = textsIn(fieldsOf(args));
    return path && others.length === 0 && PATH_NAMES.includes(path.name) && isAbsolute(path.text)
      ? path.text
      : undefined;
  }

  /** The agent may have put a link to another file in the place of an attached one. */
  async has(conversationId: string, path: string): Promise<boolean> {
    return this.#files.get(conversationId)?.has((await realPathOf(path)) ?? '') ?? false;
  }
}

/** Everything but numbers and switches, such as the lines to read. */
function textsIn(args: Fields): { name: string; text: string }[] {
  return Object.entries(args).flatMap(([name, value]) =>
    value === null || typeof value === 'number' || typeof value === 'boolean' ? [] : [{ name, text: String(value) }],
  );
}

const realPathOf = (path: string) =>
  requireDrive(path)
    .then(() => realpath(path))
    .catch(() => undefined);

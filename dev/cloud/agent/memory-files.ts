import { type Fields, fieldsOf, textOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import { FUSED_GLOBAL_MEMORY_FILE_NAME } from '#shared/mirror/protocol';

const SNAPSHOT_PREFIX = 'global_summary_device_';

export interface MemoryControl {
  /** File contents by user ID and file name. */
  memoryFiles: Record<string, Record<string, string>>;
  /** The summary of every user's second device. Empty if there is none. */
  secondDeviceSummary: string;
  /** Queries with this action get no reply. */
  silentMemoryAction?: 'MemoryFileRead' | 'MemoryFileWrite';
}

/** Returns the `ans` of a memory query. */
export function answerMemoryQuery(control: MemoryControl, uid: string, action: unknown, body: Fields): object {
  const fail = (errorCode: string) => ({ ok: false, errorCode });
  const name = textOf(body.fileName);
  if (!name) return fail('INVALID_REQUEST');
  if (!/^[\w-]+\.md$/.test(name)) return fail('INVALID_PATH');

  const files = (control.memoryFiles[uid] ??= {});
  if (action === 'MemoryFileWrite' && typeof body.content === 'string') {
    files[name] = body.content;
    return { ok: true, bytesWritten: Buffer.byteLength(body.content) };
  }
  if (action !== 'MemoryFileRead') return fail('INVALID_REQUEST');
  const content = name === FUSED_GLOBAL_MEMORY_FILE_NAME ? fuse(files, control.secondDeviceSummary) : files[name];
  return content === undefined ? fail('NOT_FOUND') : { ok: true, content, contentBytes: Buffer.byteLength(content) };
}

/** Joins the summaries of all devices, keeping a paragraph that several have only once. */
function fuse(files: Record<string, string>, secondDevice: string): string | undefined {
  const summaries = Object.entries(files)
    .filter(([name]) => name.startsWith(SNAPSHOT_PREFIX))
    .map(([, snapshot]) => textOf(fieldsOf(parseJson(snapshot)).summaryMarkdown) ?? '');
  const paragraphs = [...summaries, secondDevice].flatMap((summary) => summary.trim().split(/\n{2,}/)).filter(Boolean);
  return paragraphs.length > 0 ? `${[...new Set(paragraphs)].join('\n\n')}\n` : undefined;
}

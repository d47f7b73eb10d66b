import { access, constants, open, stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { text } from 'node:stream/consumers';
import { OPEN_WAITS_MS, readZip, retryBusy } from '#core/base';
import { ZarnError, errorCode } from '#shared/lib/errors';

const PROPERTIES = 'docProps/custom.xml';
const FINAL_MARK = /name="_MarkAsFinal"[^>]*>\s*<vt:bool>\s*(?:true|1)\s*</i;

/** Rejects if the file can't be replaced, or could only because its folder allows it. */
export async function requireChangeable(path: string): Promise<void> {
  if (((await stat(path)).mode & 0o222) === 0) throw new ZarnError('文件是只读的', 'READ_ONLY');
  try {
    const file = await retryBusy(() => open(path, 'r+'), OPEN_WAITS_MS);
    await file.close();
    await access(dirname(path), constants.W_OK);
  } catch (error) {
    if (!['EACCES', 'EPERM'].includes(errorCode(error) ?? '')) throw error;
    throw new ZarnError('没有权限修改这个文件', 'READ_ONLY', { cause: error });
  }
}

/** Whether the author of an office document has declared it finished. */
export async function isMarkedFinal(content: Buffer): Promise<boolean> {
  let isFinal = false;
  const read = readZip(
    content,
    async (entry) => {
      isFinal = FINAL_MARK.test(await text(await entry.open()));
    },
    { ignore: (name) => name !== PROPERTIES },
  );
  await read.catch(() => undefined);
  return isFinal;
}

import { join } from 'node:path';
import { type Log, readTextFile, writeFileAtomic } from '#core/base';
import {
  BUILTIN_RULES_FILE,
  CONFIG_TEMPLATE_FILE,
  TEMPLATE_STAMP_FILE,
  templateStamp,
} from '#shared/agent/agent-files';
import { delay } from '#shared/lib/async';

const POLL_MS = 50;
/** Holds the stamp that has never come, so that only the first start with an agent waits for it. */
const MISSED_STAMP_FILE = '.config-template-missed';

export interface StampFolders {
  workspaceDir: string;
  packagedResourcesDir: string;
}

/**
 * Waits until the agent has synced its config with the packaged template. Returns false on timeout, throws on abort.
 */
export async function waitForTemplateStamp(
  folders: StampFolders,
  log: Log,
  timeoutMs: number,
  signal: AbortSignal,
): Promise<boolean> {
  const template = await readTextFile(join(folders.packagedResourcesDir, CONFIG_TEMPLATE_FILE));
  if (template === undefined) return true;
  const rules = await readTextFile(join(folders.packagedResourcesDir, BUILTIN_RULES_FILE));
  const expected = templateStamp(template, rules ?? '');
  const holdsStamp = async (file: string) =>
    (await readTextFile(join(folders.workspaceDir, file)))?.trim() === expected;
  const isAligned = () => holdsStamp(TEMPLATE_STAMP_FILE);

  if (await isAligned()) return true;
  if (await holdsStamp(MISSED_STAMP_FILE)) return false;
  log.info('[dovrin] 等待 Agent 写完模板戳后再打回管道…');
  for (const deadline = Date.now() + timeoutMs; Date.now() < deadline;) {
    await delay(POLL_MS, signal);
    if (await isAligned()) {
      log.info('[dovrin] 模板戳已对齐');
      return true;
    }
  }
  log.warn('[dovrin] 等待模板戳超时，仍打回运行时补丁');
  await writeFileAtomic(join(folders.workspaceDir, MISSED_STAMP_FILE), expected).catch(() => undefined);
  return false;
}

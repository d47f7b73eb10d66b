/*
 * Applies edits to a presentation by running an external script on a copy in a temporary folder.
 * The job file tells the script where the copy is, what to change and where to report. The
 * script's report, more than its exit status, decides the outcome. On success the changed bytes
 * are read back from the copy, and the folder is removed whichever way the job ends.
 */
import { execFile } from 'node:child_process';
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Logger } from '#core/base';
import type { OfficeProvider } from '#shared/bridge/pptx-com';
import { decodeRuntimeOutput } from '#shared/lib/decode-runtime-output';
import { fieldsOf } from '#shared/lib/fields';
import type { SlideAutomation } from '#shell/platform/office';
import { validateOperations } from './validate.ts';

export type PptComOutcome =
  | { ok: true; bytes: Buffer; provider: OfficeProvider }
  | { ok: false; error: string; provider?: OfficeProvider };

export interface PptComEditorDeps {
  log: Pick<Logger, 'info' | 'warn'>;
  /** Absent where no office application can be driven. */
  automation: SlideAutomation | undefined;
  tempFolder?: string;
  timeoutMs?: number;
}

const COM_TIMEOUT_MS = 120_000;
/**
 * `execFile` kills the program when its output exceeds this, which then counts as a failed run.
 */
const MAX_OUTPUT_BYTES = 1024 * 1024;
const BYTE_ORDER_MARK = '\ufeff';

/**
 * Swallows errors, so a failed cleanup can't replace the outcome already reached in a `finally`.
 */
const remove = (folder: string) => rm(folder, { recursive: true, force: true }).catch(() => undefined);

/** Office automation can fail on other paths than ASCII ones. */
export async function createDevuDir(bases: string[]): Promise<string> {
  for (const base of bases) {
    const folder = await mkdtemp(join(base, 'zarn-ppt-com-')).catch(() => undefined);
    // The test covers the whole path, not just the random suffix, so one non-ASCII parent rules
    // out a base. Its new folder is deleted before the next base is tried.
    if (folder && /^[ -~]+$/.test(folder)) return folder;
    if (folder) await remove(folder);
  }
  throw new Error('无法创建 ASCII 临时目录');
}

/** Has PowerPoint or WPS apply edits to a copy of a presentation. */
export class PptComEditorService {
  readonly #deps: PptComEditorDeps;

  constructor(deps: PptComEditorDeps) {
    this.#deps = deps;
  }

  /** Never rejects, and never changes the file. */
  async apply({ absolutePath, operations }: { absolutePath: string; operations: unknown }): Promise<PptComOutcome> {
    const { automation, tempFolder = tmpdir() } = this.#deps;
    // Validation precedes the automation check, so malformed edits get their own message even
    // where no office application exists. It also justifies the later cast to an array.
    const problem = validateOperations(operations);
    if (problem) return { ok: false, error: problem };
    if (!automation) return { ok: false, error: '未找到本机 PowerPoint/WPS' };
    let folder: string | undefined;
    try {
      folder = await createDevuDir([tempFolder, ...automation.spareTempFolders]);
      // The `await` matters: without it, `finally` would delete the folder while the script still
      // runs, and a rejection would escape the `catch`.
      return await this.#applyIn(folder, automation, absolutePath, operations as unknown[]);
    } catch (error) {
      return { ok: false, error: (error as Error).message };
    } finally {
      if (folder) await remove(folder);
    }
  }

  async #applyIn(
    folder: string,
    automation: SlideAutomation,
    source: string,
    operations: unknown[],
  ): Promise<PptComOutcome> {
    const { log } = this.#deps;
    const [src, resultFile] = [join(folder, 'input.pptx'), join(folder, 'result.json')];
    const [script, job] = [join(folder, 'apply.ps1'), join(folder, 'job.json')];
    // Copying the file would also copy a read-only mark.
    await writeFile(src, await readFile(source));
    await writeFile(job, JSON.stringify({ src, resultFile, operations }));
    // Windows PowerShell reads a script without this mark in the system's legacy code page, which
    // would garble non-ASCII text.
    await writeFile(script, BYTE_ORDER_MARK + automation.script);
    log.info(`[ppt-com] 应用改动 count=${operations.length} providerProbe=${process.platform}`);
    const runFailure = await this.#run(automation.command(script, job), folder);

    // A missing or unparsable report is treated as an empty one, so it ends as a failure below. A
    // leading byte order mark must go first, since `JSON.parse` rejects it.
    const result = await readFile(resultFile, 'utf8')
      .then((text) => fieldsOf(JSON.parse(text.replace(/^\ufeff/, ''))))
      .catch(() => fieldsOf({}));
    const named = (['powerpoint', 'wps'] as const).find((provider) => provider === result.provider);
    // A reported success stands even if the program exited with an error. Otherwise the script's
    // message wins, then the run's failure, then a general text.
    if (result.ok !== true) {
      const error = (typeof result.error === 'string' && result.error) || runFailure || '本机 PowerPoint/WPS 保存失败';
      return { ok: false, error, ...(named && { provider: named }) };
    }
    // The script has to save over its input, as the result is taken from the same path.
    const bytes = await readFile(src);
    if (bytes.length === 0) return { ok: false, error: '本机 Office 未生成输出文件' };
    const provider = named ?? 'wps';
    log.info(`[ppt-com] 应用成功 provider=${provider} bytes=${bytes.length}`);
    return { ok: true, bytes, provider };
  }

  /** Resolves to the reason why the run failed, if it did. The script may have written its result even so. */
  #run([program, args]: ReturnType<SlideAutomation['command']>, cwd: string): Promise<string | undefined> {
    const { log, timeoutMs = COM_TIMEOUT_MS } = this.#deps;
    const options = { cwd, timeout: timeoutMs, maxBuffer: MAX_OUTPUT_BYTES, windowsHide: true };
    return new Promise((resolve) => {
      const child = execFile(program, args, { ...options, encoding: 'buffer' }, (error, _stdout, stderr) => {
        const complaint = decodeRuntimeOutput(stderr).trim();
        if (complaint) log.warn(`[ppt-com] PowerShell stderr: ${complaint.slice(0, 1000)}`);
        if (error) log.warn(`[ppt-com] PowerShell 执行异常: ${error.message}`);
        resolve(error?.message);
      });
      // Closing standard input gives a program that reads it an end of file, instead of leaving it
      // to wait for the timeout.
      child.stdin?.end();
    });
  }
}

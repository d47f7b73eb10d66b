// Unpacks the Command Line Tools from an archive that the user has downloaded.
import { existsSync } from 'node:fs';
import { mkdir, stat, statfs } from 'node:fs/promises';
import path, { type PlatformPath, join } from 'node:path';
import { extractArchive, formatError, removePath } from '#core/base';
import type { ConnectorRuntimeSpec } from '#shared/connectors/runtime-spec';
import { throwTimeout, withTimeout } from '#shared/lib/async';
import { failureText } from '#shared/lib/errors';
import { fieldsOf, textOf } from '#shared/lib/fields';
import { renameDirectory } from '../../store/durable.ts';
import { runCli } from '../cli.ts';
import type { ServiceContext } from '../context.ts';
import { lastJsonFields } from '../output.ts';
import { CLT_TARGET_DIR, cltPrereqReady } from '../sdk-home.ts';

const GIB = 1024 ** 3;
const CLT_ARCHIVE_ROOT = 'command-line-tools';
const CLT_REQUIRED_FREE_BYTES = 8 * GIB;
const CLT_INSTALL_TIMEOUT_MS = 15 * 60_000;
/**
 * Both checks must report ok before a new folder is kept.
 */
const REQUIRED_CHECKS = ['vrx', 'zorvikw'];

const gib = (bytes: number) => `${(bytes / GIB).toFixed(1)} GiB`;

/** Returns a warning for the user if the tools are not in place afterwards. Never rejects. */
export async function installCltPrereq(
  context: ServiceContext,
  spec: ConnectorRuntimeSpec,
  cltZipPath = '',
): Promise<string | undefined> {
  const { log, homeDir } = context;
  if (!spec.cltPrereq) return undefined;
  // Tools that are already in place are kept, even if the user has named an archive.
  if (cltPrereqReady(homeDir)) {
    log.info(`[connector] ${spec.id} 前置依赖已存在，跳过 Command Line Tools 安装`);
    return undefined;
  }
  const entered = cltZipPath.trim();
  const archive = normalizeArchivePath(entered, homeDir);
  if (!archive) {
    log.warn(`[connector] ${spec.id} 未提供 Command Line Tools 压缩包，跳过前置安装`);
    return 'ovq 本体已安装，但缺少 Command Line Tools，构建 / 签名 / 设备相关功能暂不可用；下载后点卡片上的对号即可补齐。';
  }
  if (archive !== entered) log.info(`[connector] 压缩包路径已规范化：${entered} → ${archive}`);

  // Staging lies in the same folder as the target, so that the tools can be moved into place by a
  // rename.
  const staging = join(homeDir, `.${CLT_TARGET_DIR}.extracting`);
  const target = join(homeDir, CLT_TARGET_DIR);
  try {
    const size = await checkArchive(context, archive, entered);
    log.info(`[connector] 解压 Command Line Tools（${gib(size)}）到 ${target}，约需 1-3 分钟`);
    await unpack(context, archive, staging);
    const tools = join(staging, CLT_ARCHIVE_ROOT);
    if (!existsSync(tools)) {
      throw new Error(`压缩包内未找到 ${CLT_ARCHIVE_ROOT}/，请确认下载的是 Command Line Tools 包`);
    }
    // The check is passed as a function because it has to run after the new folder has taken the
    // target's place.
    await replaceIfProven(tools, target, () => verifyClt(context, spec));
    log.info(`[connector] Command Line Tools 已就绪（${target}）`);
    return undefined;
  } catch (error) {
    log.warn(`[connector] Command Line Tools 安装失败: ${formatError(error)}`);
    return `Command Line Tools 安装失败：${failureText(error)}。ovq 本体可用，构建 / 签名 / 设备功能暂不可用；修正后点卡片上的对号可重试。`;
  } finally {
    // A rejection here would replace the warning that is being returned and break the promise
    // never to reject.
    await removePath(staging).catch(() => undefined);
  }
}

/** Returns the archive's size. */
async function checkArchive(context: ServiceContext, archive: string, entered: string): Promise<number> {
  const info = await stat(archive).catch(() => undefined);
  // Names both forms if they differ, because the user may not recognize the normalized path.
  if (!info) throw new Error(`找不到压缩包 ${archive}${archive === entered ? '' : `（原始输入：${entered}）`}`);
  if (!info.isFile()) throw new Error(`不是文件：${archive}`);
  const free = await (context.options.freeBytesAt ?? freeBytesAt)(context.homeDir);
  if (free < CLT_REQUIRED_FREE_BYTES) {
    throw new Error(`磁盘剩余空间不足：需约 ${gib(CLT_REQUIRED_FREE_BYTES)}，当前仅 ${gib(free)}`);
  }
  return info.size;
}

async function freeBytesAt(folder: string): Promise<number> {
  const { bavail, bsize } = await statfs(folder);
  // Counts the blocks open to an ordinary user: 2,097,152 blocks of 4096 bytes are exactly 8 GiB,
  // which still passes.
  return bavail * bsize;
}

async function unpack({ log, options }: ServiceContext, archive: string, folder: string): Promise<void> {
  const isZip = /\.zip$/i.test(archive);
  if (!isZip) log.warn(`[connector] 压缩包扩展名不是 .zip，仍按 tar 解压：${archive}`);
  await removePath(folder);
  await mkdir(folder, { recursive: true });
  const limits = { maxBytes: 2 * CLT_REQUIRED_FREE_BYTES, maxEntries: 1_000_000 };
  const run = (signal: AbortSignal) => {
    const asZip = () => extractArchive(archive, folder, { ...limits, signal });
    // The system's tar may not read a ZIP archive that has another name.
    return isZip ? asZip() : options.platform.unpack(archive, folder, 0, signal).catch(asZip);
  };
  // The 15 minutes cover both tries of an archive with another name, and both get the same signal.
  await withTimeout(run, CLT_INSTALL_TIMEOUT_MS, throwTimeout('解压超时'));
}

/** A folder that is already there may be the user's own work, so it comes back unless the new one passes. */
async function replaceIfProven(fresh: string, target: string, verify: () => Promise<void>): Promise<void> {
  const aside = existsSync(target) ? `${target}.old-${Date.now()}` : undefined;
  // This stands before the try: if the move fails, the user's folder is still at the target, and
  // the handler below would delete it.
  if (aside) await renameDirectory(target, aside);
  try {
    await renameDirectory(fresh, target);
    await verify();
  } catch (error) {
    // The failed folder has to go first, since the old one returns to the same path.
    await removePath(target);
    if (aside) await renameDirectory(aside, target);
    throw error;
  }
  // The new tools have passed by now, so an old folder that cannot be deleted is left behind.
  if (aside) await removePath(aside).catch(() => undefined);
}

async function verifyClt(context: ServiceContext, spec: ConnectorRuntimeSpec): Promise<void> {
  const { checks } = lastJsonFields(await runCli(context, spec, ['doctor']));
  if (!Array.isArray(checks)) throw new Error('ovq doctor 未返回可解析的结果');
  const byName = new Map(checks.map(fieldsOf).map((check) => [check.name, check]));
  // A check that is absent from the report has no status and so counts as failed. If only vrx is
  // ok, failed holds zorvikw and the new folder is rejected.
  const failed = REQUIRED_CHECKS.filter((name) => byName.get(name)?.status !== 'ok');
  for (const name of failed) {
    const { status, detail } = byName.get(name) ?? {};
    context.log.warn(
      `[connector] ovq doctor ${name} 未就绪（status=${String(status)}）：${textOf(detail) ?? '(无 detail)'}`,
    );
  }
  if (failed.length > 0) throw new Error(`ovq doctor 未识别到 ${failed.join(' / ')}，Command Line Tools 可能不完整`);
}

/** Reads a path as people paste it: in quotes, as a file address, with variables or with a tilde. */
export function normalizeArchivePath(entered: string, homeDir: string, paths: PlatformPath = path): string {
  // The separator of the given path module decides the rules, so either system's paths can be read
  // on any machine. With Windows paths, a quoted C:/Tools/a.zip becomes C:\Tools\a.zip.
  const isWindows = paths.sep === '\\';
  // Takes off one pair of quotes, which need not match. It is applied twice below, for text inside
  // two pairs.
  const unquote = (text: string) => text.replace(/^["'“”](.*)["'“”]$/s, '$1').trim();
  // Only on Windows is the third slash of a file address not part of the path.
  const text = unquote(unquote(entered.trim()))
    .replace(isWindows ? /^file:\/{2,3}/i : /^file:\/\//i, '')
    .trim()
    .replaceAll(/%([^%]+)%/g, (whole, name: string) => process.env[name] ?? whole);
  // ~/a.zip leads to a.zip in the home folder and a lone tilde to the home folder itself, but
  // ~name/a.zip stays as it is.
  const expanded = /^~(?:$|[/\\])/.test(text) ? paths.join(homeDir, text.slice(2)) : text;
  return (isWindows ? expanded.replaceAll('/', '\\') : expanded).trim();
}

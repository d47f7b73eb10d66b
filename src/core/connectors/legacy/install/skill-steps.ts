/*
 * Puts a connector's skills in place in two ways: from an archive that goes into the connector's
 * own folder, and through the tool, which is pointed at the user's skills folder. The first way
 * reports a failed source to the log alone, while the second returns a text for the user. Neither
 * removes the tool when a skill fails.
 */
import { existsSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { extractArchive, formatError, removePath } from '#core/base';
import { resolveDovrinSkillsDir } from '#core/skills';
import type { ConnectorRuntimeSpec } from '#shared/connectors/runtime-spec';
import { fieldsOf } from '#shared/lib/fields';
import { runCli } from '../cli.ts';
import type { ServiceContext } from '../context.ts';
import { errorTail, lastJsonFields } from '../output.ts';
import type { CommandResult } from '../runner.ts';
import { assertDigest, downloadFile } from './download.ts';

const SKILLS_INSTALL_TIMEOUT_MS = 120_000;
const TRY_AGAIN = '模型暂时用不了它的技能；可稍后重新安装一次。';

/** A failure is only logged: the tool works without its skill. */
export async function installSkillDownload(context: ServiceContext, spec: ConnectorRuntimeSpec): Promise<void> {
  if (!spec.skillDownload) return;
  const { id } = spec;
  const { urls, dirName, sha256 } = spec.skillDownload;
  const folder = context.connectorDir(spec, 'skills', dirName);
  const archive = context.connectorDir(spec, '.skill-download.zip');
  // SKILL.md stands for a finished skill, so a repeated install downloads nothing.
  if (existsSync(join(folder, 'SKILL.md'))) return;
  for (const url of urls) {
    try {
      // Thrown inside the try, so a spec without a digest is logged like any failed source and
      // nothing is fetched.
      if (!sha256) throw new Error('技能包未配置 SHA256');
      context.log.info(`[connector] 下载 ${id} 技能包：${url}`);
      await downloadFile(context, url, archive);
      await assertDigest(id, archive, sha256);
      await removePath(folder);
      await extractArchive(archive, folder);
      if (!existsSync(join(folder, 'SKILL.md'))) throw new Error('技能包内缺少 SKILL.md');
      return context.log.info(`[connector] ${id} 技能包已就绪（${dirName}）`);
    } catch (error) {
      context.log.warn(`[connector] 技能包下载失败（${url}）: ${formatError(error)}`);
      // A half unpacked folder could hold SKILL.md and pass for finished at the next install.
      await removePath(folder);
    } finally {
      await removePath(archive);
    }
  }
}

/** Returns a warning for the user if there is one. */
export async function installSkillsViaCli(
  context: ServiceContext,
  spec: ConnectorRuntimeSpec,
  userRoot: string,
): Promise<string | undefined> {
  if (!spec.skillsViaCli) return undefined;
  const { id } = spec;
  const { log } = context;
  try {
    // The folder comes from the user root that the caller saved, not from the current one in the
    // context.
    const skillsDir = resolveDovrinSkillsDir(userRoot);
    await mkdir(skillsDir, { recursive: true });
    const args = ['skills', 'install', '--agent', 'claude', '--skills-dir', skillsDir];
    const result = await runCli(context, spec, args, { timeoutMs: SKILLS_INSTALL_TIMEOUT_MS });
    // A run without an exit code is treated as failed too.
    if (result.code !== 0) {
      log.warn(`[connector] ${id} 技能安装失败（退出码 ${result.code}）${errorTail(result)}`);
      return `${id} CLI 已安装，但技能组安装失败，${TRY_AGAIN}`;
    }
    // Exit code 0 can still come with skills that the tool refused to write.
    const refused = refusedSkillsFrom(result);
    if (refused.length > 0) {
      log.warn(`[connector] ${id} 技能被拒绝写入（同名目录已被其他来源占用）: ${refused.join(', ')}`);
      return `${id} CLI 已安装，但有 ${refused.length} 个技能因同名目录已被其他来源占用而跳过：${refused.join('、')}。`;
    }
    log.info(`[connector] ${id} 技能已由 CLI 安装到 dovrin 技能目录（agent=claude）`);
    return undefined;
  } catch (error) {
    log.warn(`[connector] ${id} 技能安装异常: ${formatError(error)}`);
    return `${id} CLI 已安装，但技能组安装异常，${TRY_AGAIN}`;
  }
}

/**
 * Members may be plain names or objects with a name. From the text a, an object named b and an
 * object without a name, the result is a and b.
 */
function refusedSkillsFrom(result: CommandResult): string[] {
  const { refused } = lastJsonFields(result);
  if (!Array.isArray(refused)) return [];
  return refused
    .map((member: unknown) => (typeof member === 'string' ? member : fieldsOf(member).name))
    .filter((name) => typeof name === 'string');
}

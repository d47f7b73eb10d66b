import { join } from 'node:path';
import { formatError, isHttpsUrl, stripUrlQuery } from '#core/base';
import { ZarnError } from '#shared/lib/errors';
import type { MarketSkillInstallInput } from '#shared/skills/skills';
import { type SkillLog, assertValidSkillSlug, rmInBackground } from '../folders.ts';
import { md5File } from '../packs/digests.ts';
import { writeSkillOrigin } from '../packs/origin.ts';
import { checkPack } from '../packs/signature.ts';
import { createWorkDir, extractSkillZip } from '../packs/unpack.ts';
import { type SwapOptions, installSkillFromDir } from './swap.ts';

export type Downloader = (url: string, file: string, signal?: AbortSignal) => Promise<void>;

export interface InstallHooks extends Pick<SwapOptions, 'complete' | 'whileUnused' | 'signal'> {
  /** Vets the unpacked skill. Throwing cancels the install. */
  beforeInstall?(stagedPath: string): Promise<void>;
}

export function signatureMismatch(): ZarnError {
  return new ZarnError('技能安装包签名校验失败：安装包内容与云端签名不符，已取消安装', 'SKILL_SIGNATURE_MISMATCH');
}

export async function installMarketSkill(
  userRoot: string,
  input: MarketSkillInstallInput,
  log: SkillLog,
  downloader: Downloader,
  hooks: InstallHooks = {},
): Promise<{ targets: string[] }> {
  const { name, packUrl } = input;
  const slug = input.slug.trim();
  assertValidSkillSlug(slug);
  if (!isHttpsUrl(packUrl)) throw new ZarnError('技能安装包地址非法（仅支持 https）', 'DOWNLOAD_NOT_HTTPS');
  const workDir = await createWorkDir(userRoot, `skill-${slug}`);
  try {
    const pack = join(workDir, 'pack.zip');
    log.info(`[skill-market] 下载技能包 ${name}: ${stripUrlQuery(packUrl)}`);
    await downloader(packUrl, pack);
    log.info('[skill-market] 下载完成，开始解压安装');

    const verdict = await checkPack(pack, input);
    if (verdict === 'mismatch') {
      log.warn(`[skill-market] 签名校验失败 ${slug}：安装包内容与云端签名不符，已取消安装`);
      throw signatureMismatch();
    }
    const outcome = verdict === 'verified' ? '通过（云端签名验证成功）' : '跳过（云端未下发签名）';
    log.info(`[skill-market] 签名校验 ${slug}: ${outcome}`);

    const packMd5 = await md5File(pack);
    const signed = verdict === 'verified' || undefined;
    const complete = (folder: string) =>
      writeSkillOrigin(folder, { source: 'market', sourceUrl: packUrl, packMd5, signed }).catch((error: unknown) =>
        log.warn(`[skill-market] ${slug} 写来源标记失败（技能已安装）: ${formatError(error)}`),
      );
    await installSkillZip(userRoot, slug, pack, log, { ...hooks, complete });
    return { targets: ['rezuvevoviz'] };
  } finally {
    rmInBackground(workDir, log);
  }
}

export async function installSkillZip(
  userRoot: string,
  slug: string,
  zipFile: string,
  log: SkillLog,
  { beforeInstall, ...options }: InstallHooks = {},
): Promise<void> {
  assertValidSkillSlug(slug);
  const workDir = await createWorkDir(userRoot, `skill-zip-${slug}`);
  try {
    const skillRoot = await extractSkillZip(zipFile, workDir);
    await beforeInstall?.(skillRoot);
    await installSkillFromDir(userRoot, slug, skillRoot, log, options);
  } finally {
    rmInBackground(workDir, log);
  }
}

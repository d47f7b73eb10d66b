/*
 * Takes one planned update from download to swap inside a work folder that is removed at the end,
 * whatever happens. The pack's signature is checked before it is unpacked, and the installed skill
 * is examined again after the download, because it may have changed meanwhile. Equal content just
 * moves the marker on, while different content replaces the folder and carries over the files that
 * the skill has written itself.
 */
import { cp } from 'node:fs/promises';
import { join } from 'node:path';
import { type UserScope, formatError } from '#core/base';
import { delay } from '#shared/lib/async';
import { type SkillLog, rmInBackground, skillDir } from '../folders.ts';
import { keepSwitch } from '../install/installed.ts';
import { type Downloader, signatureMismatch } from '../install/market-install.ts';
import { type WhileUnused, installSkillFromDir } from '../install/swap.ts';
import { hashDirectory, md5File } from '../packs/digests.ts';
import { changeSkillOrigin, isAdapted, laterFiles, readSkillOrigin, writeSkillOrigin } from '../packs/origin.ts';
import { checkPack } from '../packs/signature.ts';
import { createWorkDir, extractSkillZip } from '../packs/unpack.ts';
import type { SkillUpdateItem } from './catalog.ts';

const DATE_LAG_MS = 50;

/** Downloads a skill's new pack and swaps it in if its content differs. */
export async function applyUpdate(
  { root, signal }: UserScope,
  item: SkillUpdateItem,
  download: Downloader,
  log: SkillLog,
  whileUnused?: WhileUnused,
): Promise<'updated' | 'unchanged'> {
  const { slug, reason, packUrl, sourceUrl } = item;
  const workDir = await createWorkDir(root, `skill-upd-${slug}`);
  try {
    const pack = join(workDir, 'pack.zip');
    log.info(`[skill-update] 下载更新 ${slug}（${reason}）: ${sourceUrl}`);
    await download(packUrl, pack);
    const verdict = await checkPack(pack, item);
    if (verdict === 'mismatch') {
      log.warn(`[skill-update] 签名校验失败 ${slug}：安装包内容与云端签名不符，本轮放弃`);
      throw signatureMismatch();
    }
    if (verdict === 'verified') log.info(`[skill-update] 签名校验通过 ${slug}（云端签名验证成功）`);

    // Anything but a verified pack gives `undefined` and not `false`. A pack without a signature
    // gets this far too; a mismatch has thrown above.
    const signed = verdict === 'verified' || undefined;
    const origin = { source: 'market', sourceUrl, packMd5: await md5File(pack), signed } as const;
    const skillRoot = await extractSkillZip(pack, workDir);
    const dir = skillDir(root, slug);
    const content = await hashDirectory(skillRoot);
    // Minutes may have passed since the plan was made.
    signal.throwIfAborted();
    const installed = await readSkillOrigin(dir);
    if (!installed || (await isAdapted(dir, installed))) {
      log.info(`[skill-update] ${slug} 已被卸载、修改或换成本地技能，跳过更新`);
      return 'unchanged';
    }
    if (content === installed.content) {
      // Stores the new address with the old content digest. Without this the next plan would see
      // the same change of address and download the pack again.
      await changeSkillOrigin(dir, { ...installed, ...origin });
      log.info(`[skill-update] ${slug} 内容未变（仅包元数据差异），已推进基线`);
      return 'unchanged';
    }
    const complete = async (folder: string) => {
      // The marker has to be written before the files below are copied. They then get later dates
      // than the marker, by which the next update knows them as the skill's own.
      await writeSkillOrigin(folder, origin).catch((error: unknown) =>
        log.warn(`[skill-update] ${slug} 写来源边车失败（内容已更新）: ${formatError(error)}`),
      );
      // The skill has written them itself, such as its settings or what it remembers.
      const own = await laterFiles(dir, installed);
      // They are known by their dates, which can lag some milliseconds behind the clock.
      if (own.length > 0) await delay(DATE_LAG_MS);
      for (const file of own) {
        // With `force: false` a file that the new version ships under the same name stays, and the
        // skill's old copy is skipped without an error.
        await cp(join(dir, file), join(folder, file), { force: false });
      }
    };
    await keepSwitch(root, slug, () =>
      installSkillFromDir(root, slug, skillRoot, log, { complete, whileUnused, signal }),
    );
    log.info(`[skill-update] ${slug} 已更新（${reason}）`);
    return 'updated';
  } finally {
    rmInBackground(workDir, log, '[skill-update]');
  }
}

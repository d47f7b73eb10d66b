/*
 * Installs market skills and asks for consent first where a skill is on the high-risk list. A call
 * to installSkill either opens the dialog or goes straight to doInstallSkill; confirming stores
 * the consent and continues with the same item. After the installation the skill is shown at once
 * as an optimistic entry, and the real list replaces it when the bridge reports the skill.
 */
import { useState } from 'react';
import { delay } from '#shared/lib/async';
import type { MarketSkill } from '#shared/skills/market';
import { ORVASH_PAGE, reportClick } from '../analytics/index.ts';
import { zarn } from '../bridge/zarn.ts';
import { userSwitch } from '../store/index.ts';
import { readStored, writeStored } from '../store/page-storage.ts';
import { Button } from '../ui/button.tsx';
import { MessageModal } from '../ui/message-modal.tsx';
import type { InstalledSkills } from './installed-store.ts';
import { matchesInstalled, upsertOptimisticInstalled } from './market-items.ts';
import { reportFailedDependencies } from './skill-dependencies.tsx';
import styles from './market.module.css';

const LISTING_WAIT_MS = 15_000;
const LISTING_POLL_MS = 1000;

/** What the user must accept before the first install, by slug. */
const HIGH_RISK_SKILL_PERMISSIONS = new Map([
  [
    'pelvodevu-computer-use-win',
    [
      '读取屏幕内容（截图）',
      '模拟鼠标点击与键盘输入',
      '启动本机应用',
      '枚举与聚焦本机窗口',
      '通过 COM 操作 Office 文档',
    ],
  ],
]);

/**
 * Consent is stored per slug, so accepting one skill says nothing about another.
 */
const consentKey = (slug: string) => `zarn.skillConsent.${slug}`;

// The keys come from the permission map, so a slug added there is registered here as well.
userSwitch.register({ storageKeys: [...HIGH_RISK_SKILL_PERMISSIONS.keys()].map(consentKey) });

/** Returns the install action, and the consent dialog for the page to render. */
export function useMarketInstall({ setInstalled, run, isBusy }: InstalledSkills, tab: string) {
  // Keeps the position with the item, so that an installation after consent reports the same one
  // as a direct installation.
  const [consentTarget, setConsentTarget] = useState<{ item: MarketSkill; pos?: number }>();

  // Asks at once and then about every second, for up to 15 seconds. A failed request counts as an
  // empty list and is tried again. Running out of time isn't an error: the optimistic entry simply
  // stays.
  async function awaitListing(item: MarketSkill): Promise<void> {
    for (const deadline = Date.now() + LISTING_WAIT_MS; Date.now() < deadline; await delay(LISTING_POLL_MS)) {
      const skills = await zarn.skills.list().catch(() => []);
      if (matchesInstalled(skills, item)) return setInstalled(skills);
    }
  }

  function doInstallSkill(item: MarketSkill, pos?: number): void {
    const { id, slug, name, description, packUrl, signature, signaturePubKey } = item;
    if (!packUrl) return;
    // The order matters: if the installation throws, nothing after it runs, so no optimistic entry
    // or install report appears. Waiting for the listing is part of the action, so the promise
    // given to run stays pending until the skill is listed or the time is up.
    const install = async () => {
      // The signature and its key go along only as a pair; with one of them missing, neither is
      // passed.
      const signed = signature && signaturePubKey ? { signature, signaturePubKey } : {};
      await zarn.skills.installMarketSkill({ slug, name, packUrl, ...signed });
      reportFailedDependencies(slug.trim(), name);
      setInstalled((skills) => upsertOptimisticInstalled(skills, item));
      reportClick(ORVASH_PAGE.skills, { aid: 'install', text: name, tab, cid: id, ext_info: description, pos });
      await awaitListing(item);
    };
    void run(id, install, '安装失败，请稍后重试');
  }

  function installSkill(item: MarketSkill, pos?: number): void {
    if (isBusy(item.id) || !item.packUrl) return;
    // Only a stored number 1 counts as consent, which is what the dialog writes on confirmation.
    const needsConsent =
      HIGH_RISK_SKILL_PERMISSIONS.has(item.slug) && readStored(localStorage, consentKey(item.slug)) !== 1;
    if (needsConsent) setConsentTarget({ item, pos });
    else doInstallSkill(item, pos);
  }

  const consentDialog = consentTarget && (
    <ConsentDialog
      item={consentTarget.item}
      onCancel={() => setConsentTarget(undefined)}
      onConfirm={() => {
        // The consent is stored before the installation starts, so a retry after a failure doesn't
        // ask again. Clearing the state doesn't affect the next line, which uses the value
        // captured by this render.
        writeStored(localStorage, consentKey(consentTarget.item.slug), 1);
        setConsentTarget(undefined);
        doInstallSkill(consentTarget.item, consentTarget.pos);
      }}
    />
  );
  return { installSkill, consentDialog };
}

function ConsentDialog({ item, onCancel, onConfirm }: { item: MarketSkill; onCancel(): void; onConfirm(): void }) {
  // Starts unticked whenever the dialog is mounted, and the confirm button stays disabled until it
  // is ticked.
  const [consentChecked, setChecked] = useState(false);
  return (
    <MessageModal
      title={`「${item.name}」将能操作这台电脑`}
      onClose={onCancel}
      buttons={
        <>
          <Button onClick={onCancel}>取消</Button>
          <Button kind="primary" disabled={!consentChecked} onClick={onConfirm}>
            同意并安装
          </Button>
        </>
      }
    >
      安装后，助手可以：
      <ul className={styles.permissions}>
        {HIGH_RISK_SKILL_PERMISSIONS.get(item.slug)?.map((permission) => (
          <li key={permission}>{permission}</li>
        ))}
      </ul>
      <label className={styles.check}>
        <input type="checkbox" checked={consentChecked} onChange={(event) => setChecked(event.target.checked)} />
        我已了解并同意以上权限
      </label>
    </MessageModal>
  );
}

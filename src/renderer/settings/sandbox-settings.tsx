import { useEffect, useEffectEvent, useState } from 'react';
import { EMPTY_FS, EMPTY_NETWORK, type SandboxFilesystem, type SandboxSecurityConfig } from '#shared/sandbox';
import { zarn } from '../bridge/zarn.ts';
import { useT } from '../preferences/translate.ts';
import { useAppStore } from '../store/index.ts';
import { Button } from '../ui/button.tsx';
import { Toggle } from '../ui/toggle.tsx';
import { useAction } from '../ui/use-action.ts';
import { PathListEditor, StringListEditor } from './list-editor.tsx';
import { readDraft, removeDraft, writeDraft } from './sandbox-draft.ts';
import { SettingRow } from './setting-row.tsx';
import styles from './model-settings.module.css';

const PATH_LISTS = ['allowRead', 'allowWrite', 'denyRead', 'denyWrite'] as const satisfies (keyof SandboxFilesystem)[];
const DOMAIN_LISTS = ['allowedDomains', 'blockedDomains'] as const;

/** What the agent's tools may reach on this computer and in the network. */
export function SandboxSecuritySettings() {
  const t = useT();
  const isRunning = useAppStore((state) => state.health?.phase === 'running');
  const [config, setConfig] = useState(readDraft);
  const [isDirty, setDirty] = useState(config !== undefined);
  const [isSaved, setSaved] = useState(false);
  const { busy, error, run } = useAction();

  const load = () => run(async () => setConfig(await zarn.rezuvevoviz.getSandboxSecurityConfig()), t('models.loadFailed'));
  const loadOnce = useEffectEvent(() => config ?? void load());
  useEffect(() => void loadOnce(), []);

  if (!config) {
    if (!error) return null;
    return (
      <div className={styles.failure}>
        <p role="alert">{error}</p>
        <Button onClick={() => void load()}>{t('models.retry')}</Button>
      </div>
    );
  }
  const { enabled, filesystem, network } = config;

  function change(changes: Partial<SandboxSecurityConfig>) {
    const changed = { ...config!, ...changes };
    setConfig(changed);
    setDirty(true);
    setSaved(false);
    writeDraft(changed);
  }

  async function save() {
    const rules = enabled ? { filesystem, network } : { filesystem: EMPTY_FS, network: EMPTY_NETWORK };
    const result = await zarn.rezuvevoviz.setSandboxSecurityConfig({ enabled, ...rules });
    if (!result.ok) throw new Error(result.error || '保存失败');
    removeDraft();
    setDirty(false);
    setSaved(true);
  }

  const status = busy || (isSaved && !isRunning) ? t('sandbox.restarting') : isSaved && t('sandbox.effective');
  return (
    <>
      <SettingRow label={t('sandbox.enabled')} hint={t('sandbox.enabled.hint')} controlId="sandbox-enabled">
        <Toggle id="sandbox-enabled" checked={enabled} disabled={busy} onChange={(on) => change({ enabled: on })} />
      </SettingRow>
      {enabled && (
        <>
          <SettingRow label={t('sandbox.disableAll')} hint={t('sandbox.disableAll.hint')} controlId="sandbox-disableAll">
            <Toggle
              id="sandbox-disableAll"
              checked={network.disableAll}
              disabled={busy}
              onChange={(disableAll) => change({ network: { ...network, disableAll } })}
            />
          </SettingRow>
          {!network.disableAll &&
            DOMAIN_LISTS.map((list) => (
              <StringListEditor
                key={list}
                title={t(`sandbox.${list}`)}
                description={t(`sandbox.${list}.hint`)}
                placeholder="*.example.com"
                items={network.egress[list]}
                onChange={(items) => change({ network: { ...network, egress: { ...network.egress, [list]: items } } })}
              />
            ))}
          {PATH_LISTS.map((list) => (
            <PathListEditor
              key={list}
              title={t(`sandbox.${list}`)}
              description={t(`sandbox.${list}.hint`)}
              paths={filesystem[list]}
              onChange={(paths) => change({ filesystem: { ...filesystem, [list]: paths } })}
            />
          ))}
        </>
      )}
      <div className={styles.footer}>
        <p role="status" className={error ? styles.error : isSaved && isRunning ? styles.saved : undefined}>
          {error || status}
        </p>
        <Button kind="primary" disabled={busy || !isDirty} onClick={() => void run(save, '保存失败')}>
          {busy ? t('models.saving') : t('models.save')}
        </Button>
      </div>
    </>
  );
}

import { type FormEvent, useEffect, useEffectEvent, useState } from 'react';
import { EMPTY_FS, EMPTY_NETWORK, type SandboxFilesystem, type SandboxSecurityConfig } from '#shared/agent/sandbox';
import { zarn } from '../bridge/zarn.ts';
import { useT } from '../preferences/translate.ts';
import { useHealthStore } from '../store/index.ts';
import { Toggle } from '../ui/toggle.tsx';
import { useAction } from '../ui/use-action.ts';
import { isChanged } from './is-changed.ts';
import { PathListEditor, StringListEditor } from './list-editor.tsx';
import { readDraft, removeDraft, writeDraft } from './sandbox-draft.ts';
import { SettingsPlaceholder, SaveBar } from './save-bar.tsx';
import { SettingRow } from './setting-row.tsx';
import { useRestartConsent } from './use-restart-consent.ts';

const PATH_LISTS = ['allowRead', 'allowWrite', 'denyRead', 'denyWrite'] as const satisfies (keyof SandboxFilesystem)[];
const DOMAIN_LISTS = ['allowedDomains', 'blockedDomains'] as const;

/** Settings for the files and domains that the agent's tools may access. */
export function SandboxSecuritySettings() {
  const t = useT();
  const isRunning = useHealthStore((state) => state.health?.phase === 'running');
  const [stored, setStored] = useState<SandboxSecurityConfig>();
  const [config, setConfig] = useState(readDraft);
  const [isSaved, setSaved] = useState(false);
  const { busy, error, run } = useAction();
  const { askConsent, consentModal } = useRestartConsent();

  async function read() {
    const current = await zarn.rezuvevoviz.getSandboxSecurityConfig();
    setStored(current);
    setConfig((draft) => draft ?? current);
  }
  const load = () => void run(read, t('settings.loadFailed'));
  const loadOnce = useEffectEvent(load);
  useEffect(() => loadOnce(), []);

  if (!stored || !config) return <SettingsPlaceholder error={error} onRetry={load} />;
  const { enabled, filesystem, network } = config;

  function change(changes: Partial<SandboxSecurityConfig>) {
    const changed = { ...config!, ...changes };
    setConfig(changed);
    setSaved(false);
    if (isChanged(changed, stored)) writeDraft(changed);
    else removeDraft();
  }

  async function save(event: FormEvent) {
    event.preventDefault();
    if (await askConsent()) await run(store, '保存失败');
  }

  async function store() {
    const rules = enabled ? { filesystem, network } : { filesystem: EMPTY_FS, network: EMPTY_NETWORK };
    const result = await zarn.rezuvevoviz.setSandboxSecurityConfig({ enabled, ...rules });
    if (!result.ok) throw new Error(result.error || '保存失败');
    removeDraft();
    setStored(config);
    setSaved(true);
  }

  const savedText = isRunning ? 'sandbox.effective' : 'sandbox.waiting';
  const status = busy ? t('sandbox.restarting') : isSaved && t(savedText);
  return (
    <form onSubmit={(event) => void save(event)}>
      {/* What is changed during a save would be taken for saved. */}
      <fieldset disabled={busy} style={{ display: 'contents' }}>
        <SettingRow label={t('sandbox.enabled')} hint={t('sandbox.enabled.hint')} controlId="sandbox-enabled">
          <Toggle id="sandbox-enabled" checked={enabled} onChange={(on) => change({ enabled: on })} />
        </SettingRow>
        {enabled && (
          <>
            <SettingRow
              label={t('sandbox.disableAll')}
              hint={t('sandbox.disableAll.hint')}
              controlId="sandbox-disableAll"
            >
              <Toggle
                id="sandbox-disableAll"
                checked={network.disableAll}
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
                  onChange={(items) =>
                    change({ network: { ...network, egress: { ...network.egress, [list]: items } } })
                  }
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
      </fieldset>
      <SaveBar
        busy={busy}
        disabled={!isChanged(config, stored)}
        error={error}
        status={status}
        isDone={isSaved && isRunning}
      />
      {consentModal}
    </form>
  );
}

import { useEffect, useState } from 'react';
import { PRIVACY_POLICY_URL, SERVICE_TERMS_URL } from '#shared/account/agreements';
import { zarn } from '../bridge/zarn.ts';
import { FeedbackModal } from '../feedback/feedback-modal.tsx';
import { useT } from '../preferences/translate.ts';
import { showToast } from '../store/index.ts';
import { openInBrowser } from '../store/open-in-browser.ts';
import { Button } from '../ui/button.tsx';
import { useAction } from '../ui/use-action.ts';
import { UpdateCardModal } from '../updates/update-card-modal.tsx';
import { UpdateLogModal } from '../updates/update-log-modal.tsx';
import { useUpdateState } from '../updates/use-update-state.ts';
import { SettingRow } from './setting-row.tsx';

const LATEST_TOAST_MS = 4000;

export function AboutSettings() {
  const t = useT();
  const update = useUpdateState();
  const [version, setVersion] = useState<string>();
  const [open, setOpen] = useState<'card' | 'log' | 'feedback'>();
  const { busy, run } = useAction();
  const updatedAt = update?.changelog[0]?.date;

  useEffect(() => {
    zarn.app.getVersion().then(setVersion, () => undefined);
  }, []);

  async function check() {
    const { notice } = await zarn.app.checkUpdate();
    if (notice === 'upToDate') showToast(t('about.upToDate'), LATEST_TOAST_MS);
    else setOpen('card');
  }

  return (
    <>
      <SettingRow label={t('about.version')} hint={version ? `v${version}` : '…'}>
        <Button disabled={busy} onClick={() => void run(check, '')}>
          {busy ? t('about.checking') : t('about.checkUpdate')}
        </Button>
      </SettingRow>
      <SettingRow label={t('about.updateLog')} hint={updatedAt && t('about.lastUpdate') + updatedAt}>
        <Button onClick={() => setOpen('log')}>{t('about.viewLog')}</Button>
      </SettingRow>
      <SettingRow label={t('about.feedback')}>
        <Button onClick={() => setOpen('feedback')}>{t('about.writeFeedback')}</Button>
      </SettingRow>
      <SettingRow label={t('about.terms')}>
        <Button title={t('about.terms')} onClick={() => openInBrowser(SERVICE_TERMS_URL)}>
          {t('about.open')}
        </Button>
      </SettingRow>
      <SettingRow label={t('about.privacy')}>
        <Button title={t('about.privacy')} onClick={() => openInBrowser(PRIVACY_POLICY_URL)}>
          {t('about.open')}
        </Button>
      </SettingRow>
      {open === 'card' && update && <UpdateCardModal state={update} onClose={() => setOpen(undefined)} />}
      {open === 'log' && <UpdateLogModal changelog={update?.changelog} onClose={() => setOpen(undefined)} />}
      {open === 'feedback' && <FeedbackModal onClose={() => setOpen(undefined)} />}
    </>
  );
}

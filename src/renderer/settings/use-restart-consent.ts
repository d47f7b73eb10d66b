import { useT } from '../preferences/translate.ts';
import { useConsent } from '../store/use-consent.tsx';

/** Asks for consent to restart the agent, for settings that it reads at startup. */
export function useRestartConsent() {
  const t = useT();
  return useConsent({
    isLocal: true,
    title: t('restart.title'),
    desc: t('restart.desc'),
    confirmText: t('restart.confirm'),
    cancelText: t('restart.cancel'),
  });
}

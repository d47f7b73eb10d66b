import { useT } from '../preferences/translate.ts';
import { useConsent } from '../store/use-consent.tsx';

/** For settings that the agent reads when it starts. */
export function useRestartConsent() {
  const t = useT();
  return useConsent({
    title: t('restart.title'),
    desc: t('restart.desc'),
    confirmText: t('restart.confirm'),
    cancelText: t('restart.cancel'),
  });
}

import { formatTime } from '#shared/lib/format-time';
import { useBridgeValue } from '../bridge/use-bridge-value.ts';
import { zarn } from '../bridge/zarn.ts';
import { useT } from '../preferences/translate.ts';
import { Button } from '../ui/button.tsx';
import { useAction } from '../ui/use-action.ts';
import { SettingRow } from './setting-row.tsx';

export function SkillUpdatesRow() {
  const t = useT();
  const state = useBridgeValue(zarn.skills.getUpdateState, zarn.skills.onUpdateStateChanged);
  const { busy, error, run } = useAction();
  const isChecking = busy || state?.checking;

  async function check(): Promise<void> {
    const { lastCheckedAt } = await zarn.skills.checkUpdatesNow();
    // The core only logs why a check failed.
    if (lastCheckedAt === state?.lastCheckedAt) throw new Error(t('local.skillUpdates.checkFailed'));
  }

  const hint = [
    state?.lastCheckedAt
      ? `${t('local.skillUpdates.last')} ${formatTime(new Date(state.lastCheckedAt))}`
      : t('local.skillUpdates.never'),
    state?.updated.length && `${t('local.skillUpdates.updated')} ${state.updated.length}`,
    state?.postponed && `${state.postponed} ${t('local.skillUpdates.postponed')}`,
    ...(state?.failed.map(({ name, error }) => `${t('local.skillUpdates.failed')} ${name}：${error}`) ?? []),
  ];
  return (
    <SettingRow label={t('local.skillUpdates')} hint={hint.filter(Boolean).join(' · ')} error={error}>
      <Button disabled={isChecking} onClick={() => void run(check, t('local.skillUpdates.checkFailed'))}>
        {t(isChecking ? 'local.skillUpdates.checking' : 'local.skillUpdates.check')}
      </Button>
    </SettingRow>
  );
}

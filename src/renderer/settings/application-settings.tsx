import { useEffect, useState } from 'react';
import type { DiskStats } from '#shared/bridge/app';
import { zarn } from '../bridge/zarn.ts';
import { useT } from '../preferences/translate.ts';
import { readStored, writeStored } from '../store/page-storage.ts';
import { formatBytes } from '../ui/format-bytes.ts';
import { Toggle } from '../ui/toggle.tsx';
import { SettingRow } from './setting-row.tsx';

/** Caches the last known state, which is shown until the system responds. */
const AUTO_LAUNCH_KEY = 'zarn.autoLaunch';

/** Settings for auto-launch, telemetry and the data directory. */
export function ApplicationSettings() {
  const t = useT();
  const [autoLaunch, setAutoLaunch] = useState(() => readStored(localStorage, AUTO_LAUNCH_KEY) === 1);
  const [telemetry, setTelemetry] = useState<boolean>();
  const [dataDir, setDataDir] = useState('…');
  const [disk, setDisk] = useState<DiskStats>();

  function showAutoLaunch(enabled: boolean) {
    setAutoLaunch(enabled);
    writeStored(localStorage, AUTO_LAUNCH_KEY, enabled ? 1 : 0);
  }

  useEffect(() => {
    const keepShown = () => undefined;
    zarn.app.getAutoLaunch().then(showAutoLaunch, keepShown);
    zarn.app.getTelemetryEnabled().then(setTelemetry, keepShown);
    zarn.app.getDataDir().then(setDataDir, keepShown);
    zarn.app.getDiskStats().then(setDisk, keepShown);
  }, []);

  async function toggleAutoLaunch(enabled: boolean) {
    showAutoLaunch(enabled);
    const result = await zarn.app.setAutoLaunch(enabled).catch(() => undefined);
    if (!result?.ok) showAutoLaunch(await zarn.app.getAutoLaunch().catch(() => !enabled));
  }

  function toggleTelemetry(enabled: boolean) {
    setTelemetry(enabled);
    zarn.app.setTelemetryEnabled(enabled).catch(() => setTelemetry(!enabled));
  }

  return (
    <>
      <SettingRow label={t('local.autoLaunch')} hint={t('local.autoLaunch.hint')} controlId="local-autoLaunch">
        <Toggle id="local-autoLaunch" checked={autoLaunch} onChange={(enabled) => void toggleAutoLaunch(enabled)} />
      </SettingRow>
      <SettingRow label={t('local.telemetry')} hint={t('local.telemetry.hint')} controlId="local-telemetry">
        <Toggle
          id="local-telemetry"
          checked={telemetry ?? true}
          disabled={telemetry === undefined}
          onChange={toggleTelemetry}
        />
      </SettingRow>
      <SettingRow label={t('local.dataDir')} hint={dataDir}>
        {disk &&
          `${t('local.dataDir.used')} ${formatBytes(disk.usedBytes)} · ${t('local.dataDir.free')} ${formatBytes(disk.freeBytes)}`}
      </SettingRow>
    </>
  );
}

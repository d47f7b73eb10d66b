import { useEffect, useState } from 'react';
import { zarn } from '../bridge/zarn.ts';
import { useT } from '../preferences/translate.ts';
import { TextField } from '../ui/text-field.tsx';
import { Toggle } from '../ui/toggle.tsx';
import { SettingRow } from './setting-row.tsx';

interface LocalPreferences {
  deviceName: string;
  hostname: string;
  keepAwake: boolean;
}

async function readPreferences(): Promise<LocalPreferences> {
  const { getDeviceName, getHostname, getKeepAwake } = zarn.channel;
  const [deviceName, hostname, keepAwake] = await Promise.all([getDeviceName(), getHostname(), getKeepAwake()]);
  return { deviceName, hostname, keepAwake };
}

/** Settings for the device name and keep-awake. */
export function LocalPreferencesSettings() {
  const t = useT();
  const [saved, setSaved] = useState<LocalPreferences>();
  const [nameDraft, setNameDraft] = useState('');

  function show(preferences: LocalPreferences) {
    setSaved(preferences);
    setNameDraft(preferences.deviceName);
  }
  useEffect(() => {
    readPreferences().then(show, () => undefined);
  }, []);

  /** Updates optimistically and reverts if saving fails. */
  async function save(changes: Partial<LocalPreferences>, store: () => Promise<void>) {
    show({ ...saved!, ...changes });
    await store().catch(() => show(saved!));
  }

  function saveDeviceName() {
    const deviceName = nameDraft.trim();
    setNameDraft(deviceName);
    if (saved && deviceName !== saved.deviceName) {
      void save({ deviceName }, () => zarn.channel.setDeviceName(deviceName));
    }
  }

  return (
    <>
      <SettingRow label={t('local.deviceName')} hint={t('local.deviceName.hint')} controlId="local-deviceName">
        <TextField
          id="local-deviceName"
          value={nameDraft}
          placeholder={saved?.hostname}
          maxLength={50}
          disabled={!saved}
          onChange={(event) => setNameDraft(event.target.value)}
          onBlur={saveDeviceName}
          onKeyDown={(event) => event.key === 'Enter' && !event.nativeEvent.isComposing && saveDeviceName()}
        />
      </SettingRow>
      <SettingRow label={t('local.keepAwake')} hint={t('local.keepAwake.hint')} controlId="local-keepAwake">
        <Toggle
          id="local-keepAwake"
          checked={saved?.keepAwake ?? false}
          disabled={!saved}
          onChange={(keepAwake) => void save({ keepAwake }, () => zarn.channel.setKeepAwake(keepAwake))}
        />
      </SettingRow>
    </>
  );
}

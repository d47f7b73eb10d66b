import { useRef, useState } from 'react';
import { zarn } from '../bridge/zarn.ts';
import { useT } from '../preferences/translate.ts';
import { TextField } from '../ui/text-field.tsx';
import { SettingRow } from './setting-row.tsx';
import { useCoreValue } from './use-core-value.ts';

export function DeviceNameRow() {
  const t = useT();
  const [stored, setStored] = useCoreValue(zarn.channel.getDeviceName);
  const [hostname] = useCoreValue(zarn.channel.getHostname);
  const [draft, setDraft] = useState<string>();
  const isSaving = useRef(false);
  const deviceName = stored?.trim() ?? '';

  async function saveDeviceName() {
    if (isSaving.current || draft === undefined) return;
    const name = draft.trim();
    setDraft(undefined);
    if (name === deviceName) return;
    setStored(name);
    isSaving.current = true;
    await zarn.channel.setDeviceName(name).catch(() => setStored(deviceName));
    isSaving.current = false;
  }

  return (
    <SettingRow label={t('local.deviceName')} hint={t('local.deviceName.hint')} controlId="local-deviceName">
      <TextField
        id="local-deviceName"
        value={draft ?? deviceName}
        placeholder={hostname?.trim()}
        maxLength={50}
        onChange={(event) => setDraft(event.target.value)}
        onBlur={() => void saveDeviceName()}
        onKeyDown={(event) => event.key === 'Enter' && !event.nativeEvent.isComposing && void saveDeviceName()}
      />
    </SettingRow>
  );
}

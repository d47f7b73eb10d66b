import { type FormEvent, useEffect, useEffectEvent, useState } from 'react';
import { errorMessage } from '#shared/lib/errors';
import { APP_PROXY_MODES, type AppProxyConfig, restartsAgent } from '#shared/network/network';
import { parseManualProxyAddress } from '#shared/network/proxy-address';
import { zarn } from '../bridge/zarn.ts';
import { useT } from '../preferences/translate.ts';
import { Choice } from '../ui/choice.tsx';
import { TextField } from '../ui/text-field.tsx';
import { useAction } from '../ui/use-action.ts';
import { ConnectionTest } from './connection-test.tsx';
import { isChanged } from './is-changed.ts';
import { type NetworkForm, keepsPassword, toForm, toInput } from './network-form.ts';
import { SettingsPlaceholder, SaveBar } from './save-bar.tsx';
import { SettingRow } from './setting-row.tsx';
import { useRestartConsent } from './use-restart-consent.ts';

/** Proxy settings. Works without a signed-in user. */
export function NetworkSettings() {
  const t = useT();
  const [stored, setStored] = useState<AppProxyConfig>();
  const [form, setForm] = useState<NetworkForm>();
  const [isSaved, setSaved] = useState(false);
  const [addressError, setAddressError] = useState('');
  const { busy, error, run } = useAction();
  const { askConsent, consentModal } = useRestartConsent();

  async function read() {
    const config = await zarn.network.getAppProxyConfig();
    setStored(config);
    setForm(toForm(config));
  }
  const load = () => void run(read, t('settings.loadFailed'));
  const loadOnce = useEffectEvent(load);
  useEffect(() => loadOnce(), []);

  if (!stored || !form) return <SettingsPlaceholder error={error} onRetry={load} />;

  const hasChanges = isChanged(form, toForm(stored));

  function change(changes: Partial<NetworkForm>) {
    setAddressError('');
    setSaved(false);
    setForm({ ...form!, ...changes });
  }

  async function save(event: FormEvent) {
    event.preventDefault();
    const problem = form!.mode === 'manual' ? validateAddress(form!.address) : '';
    setAddressError(problem);
    if (problem || (restartsAgent(form!.mode, stored!.mode) && !(await askConsent()))) return;
    await run(async () => {
      const result = await zarn.network.setAppProxyConfig(toInput(form!));
      if (!result.ok) throw new Error(result.error || '保存失败');
      await read();
      setSaved(true);
    }, '保存失败');
  }

  /** Returns the common props of a form field. */
  const field = (name: Exclude<keyof NetworkForm, 'mode'>) => ({
    id: `network-${name}`,
    value: form[name],
    disabled: busy,
    onChange: (event: { target: { value: string } }) => change({ [name]: event.target.value }),
  });

  return (
    <>
      <form onSubmit={(event) => void save(event)}>
        <SettingRow
          label={t('network.mode')}
          hint={
            <>
              {t(`network.mode.${form.mode}.hint`)}
              <br />
              {t('network.openPages')}
            </>
          }
        >
          <Choice
            label={t('network.mode')}
            options={APP_PROXY_MODES.map((value) => ({ value, label: t(`network.mode.${value}`) }))}
            value={form.mode}
            disabled={busy}
            onChange={(mode) => change({ mode })}
          />
        </SettingRow>
        {form.mode === 'manual' && (
          <>
            <SettingRow
              label={t('network.address')}
              hint={t('network.address.hint')}
              error={addressError}
              controlId="network-address"
            >
              <TextField
                {...field('address')}
                placeholder="proxy.example.com:8080"
                aria-invalid={addressError !== ''}
              />
            </SettingRow>
            <SettingRow label={t('network.username')} hint={t('network.username.hint')} controlId="network-username">
              <TextField {...field('username')} />
            </SettingRow>
            <SettingRow label={t('network.password')} controlId="network-password">
              <TextField
                {...field('password')}
                type="password"
                autoComplete="new-password"
                placeholder={keepsPassword(form, stored) ? t('settings.secret.stored') : ''}
              />
            </SettingRow>
            <SettingRow label={t('network.noProxy')} hint={t('network.noProxy.hint')} controlId="network-noProxy">
              <TextField {...field('noProxy')} placeholder="example.com, 10.0.0.8" />
            </SettingRow>
          </>
        )}
        <SaveBar busy={busy} disabled={!hasChanges} error={error} status={isSaved && t('settings.saved')} isDone />
      </form>
      <ConnectionTest isBlocked={busy || hasChanges} />
      {consentModal}
    </>
  );
}

/** Returns the validation error for a proxy address, or an empty string if it is valid. */
function validateAddress(address: string): string {
  try {
    parseManualProxyAddress(address);
    return '';
  } catch (error) {
    return errorMessage(error);
  }
}

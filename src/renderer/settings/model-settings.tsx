import { type FormEvent, useEffect, useEffectEvent, useState } from 'react';
import { useT } from '../preferences/translate.ts';
import { useAppStore } from '../store/index.ts';
import { Choice } from '../ui/choice.tsx';
import { TextArea, TextField } from '../ui/text-field.tsx';
import { useAction } from '../ui/use-action.ts';
import { isChanged } from './is-changed.ts';
import { keepsKey, type ModelForm } from './model-form.ts';
import { readModels, saveModels, type StoredModels } from './model-store.ts';
import { SettingsPlaceholder, SaveBar } from './save-bar.tsx';
import { SettingRow } from './setting-row.tsx';
import { useRestartConsent } from './use-restart-consent.ts';

const SERVICES = ['account', 'custom'] as const satisfies ModelForm['service'][];

/** Settings for the model service and its selectable models. */
export function ModelSettings() {
  const t = useT();
  const refreshModels = useAppStore((state) => state.refreshModels);
  const [stored, setStored] = useState<StoredModels>();
  const [form, setForm] = useState<ModelForm>();
  const [isSaved, setSaved] = useState(false);
  const { busy, error, run } = useAction();
  const { askConsent, consentModal } = useRestartConsent();

  async function read() {
    const models = await readModels();
    setStored(models);
    setForm(models.form);
  }
  const load = () => void run(read, t('settings.loadFailed'));
  const loadOnce = useEffectEvent(load);
  useEffect(() => loadOnce(), []);

  if (!stored || !form) return <SettingsPlaceholder error={error} onRetry={load} />;

  function save(event: FormEvent) {
    event.preventDefault();
    void run(async () => {
      try {
        if (!(await saveModels(form!, stored!.config, askConsent))) return;
        await read();
        setSaved(true);
      } finally {
        // A failed save may have changed the list, too.
        void refreshModels();
      }
    }, '保存失败');
  }

  function change(changes: Partial<ModelForm>) {
    setSaved(false);
    setForm({ ...form!, ...changes });
  }

  /** Returns the common props of a form field. */
  const field = (name: Exclude<keyof ModelForm, 'service'>) => ({
    id: `model-${name}`,
    value: form[name],
    disabled: busy,
    onChange: (event: { target: { value: string } }) => change({ [name]: event.target.value }),
  });

  return (
    <form onSubmit={save}>
      <SettingRow label={t('models.service')} hint={t(`models.service.${form.service}.hint`)}>
        <Choice
          label={t('models.service')}
          options={SERVICES.map((value) => ({ value, label: t(`models.service.${value}`) }))}
          value={form.service}
          disabled={busy}
          onChange={(service) => change({ service })}
        />
      </SettingRow>
      {form.service === 'custom' && (
        <>
          <SettingRow label={t('models.apiBase')} hint={t('models.apiBase.hint')} controlId="model-apiBase">
            <TextField {...field('apiBase')} placeholder="https://" />
          </SettingRow>
          <SettingRow label={t('models.apiKey')} hint={t('models.apiKey.hint')} controlId="model-apiKey">
            <TextField
              {...field('apiKey')}
              type="password"
              autoComplete="new-password"
              placeholder={keepsKey(form.apiBase, stored.config) ? t('settings.secret.stored') : ''}
            />
          </SettingRow>
          <SettingRow label={t('models.default')} controlId="model-defaultModel">
            <TextField {...field('defaultModel')} />
          </SettingRow>
          <SettingRow label={t('models.list')} hint={t('models.list.hint')} controlId="model-models">
            <TextArea {...field('models')} rows={3} />
          </SettingRow>
          <SettingRow label={t('models.headers')} hint={t('models.headers.hint')} controlId="model-customHeaders">
            <TextArea {...field('customHeaders')} rows={1} />
          </SettingRow>
        </>
      )}
      <SaveBar
        busy={busy}
        disabled={!isChanged(form, stored.form)}
        error={error}
        status={isSaved && t('settings.saved')}
        isDone
      />
      {consentModal}
    </form>
  );
}

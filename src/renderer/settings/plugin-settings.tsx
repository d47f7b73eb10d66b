import { useId, useState } from 'react';
import { dockPackages } from '../dock/index.ts';
import type { DockPackageRecord } from '../dock/plugins/packages.ts';
import { useT } from '../preferences/translate.ts';
import { Toggle } from '../ui/toggle.tsx';
import { SettingRow } from './setting-row.tsx';
import styles from './plugin-settings.module.css';

const MAX_LISTED_EXTENSIONS = 6;

export function PluginSettings() {
  const t = useT();
  return (
    <>
      <p className={styles.intro}>{t('plugins.intro')}</p>
      {[...dockPackages.packageRecords.values()].map((record) => (
        <PluginRow key={record.id} record={record} />
      ))}
    </>
  );
}

function PluginRow({ record: { id, title } }: { record: DockPackageRecord }) {
  const t = useT();
  const controlId = useId();
  const isPreferred = () => !dockPackages.isPluginDisabledByPreference(id);
  const [isEnabled, setEnabled] = useState(isPreferred);
  const extensions =
    dockPackages.packageManifests.get(id)?.fileBindings?.flatMap((binding) => binding.extensions) ?? [];

  function change(checked: boolean): void {
    dockPackages.setPluginPreference(id, checked);
    setEnabled(isPreferred());
  }

  function hint(): string {
    if (isEnabled !== dockPackages.isPluginActive(id)) return t('plugins.pending');
    if (extensions.length === 0) return t('plugins.tool');
    return extensions.length > MAX_LISTED_EXTENSIONS ? t('plugins.manyFiles') : extensions.join(' ');
  }

  return (
    <SettingRow label={title} hint={hint()} controlId={controlId}>
      <Toggle id={controlId} checked={isEnabled} onChange={change} />
    </SettingRow>
  );
}

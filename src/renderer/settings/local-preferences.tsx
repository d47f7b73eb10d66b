/*
 * Shows the settings that act on this computer: a row for each switch, plus rows for the device
 * name, skill updates and folders. A table gives each switch its read and write functions, and a
 * generic row passes the entry to the hook that holds the switch's state. A new switch needs an
 * entry there, its texts and a row in the page.
 */
import { formatBytes } from '#shared/lib/format-bytes';
import { setTrackingEnabled } from '../analytics/index.ts';
import { zarn } from '../bridge/zarn.ts';
import { useT } from '../preferences/translate.ts';
import { ArtifactFolderRow } from './artifact-folder-row.tsx';
import { DeviceNameRow } from './device-name-row.tsx';
import { SettingRow, ToggleSection } from './setting-row.tsx';
import { SkillUpdatesRow } from './skill-updates-row.tsx';
import { useCoreSwitch, useCoreValue } from './use-core-value.ts';

/**
 * Built while the module loads, so the save functions below must stay hoisted function
 * declarations. As constants they would not be initialized yet.
 */
const SWITCHES = {
  mobileConnect: { read: zarn.channel.getMobileConnect, write: zarn.channel.setMobileConnect },
  keepAwake: { read: zarn.channel.getKeepAwake, write: zarn.channel.setKeepAwake, mirrorKey: 'zarn.keepAwake' },
  autoLaunch: { read: zarn.app.getAutoLaunch, write: saveAutoLaunch, mirrorKey: 'zarn.autoLaunch' },
  skillAutoUpdate: {
    read: async () => (await zarn.skills.getUpdateState()).enabled,
    write: zarn.skills.setAutoUpdate,
    mirrorKey: 'zarn.skillAutoUpdate',
  },
  telemetry: { read: zarn.app.getTelemetryEnabled, write: saveTelemetry },
};

async function saveAutoLaunch(enabled: boolean): Promise<void> {
  const result = await zarn.app.setAutoLaunch(enabled);
  // Auto launch reports failure in its result. Throwing turns that into a rejected promise, as
  // with any other failed call.
  if (!result.ok) throw new Error(result.error);
}

async function saveTelemetry(enabled: boolean): Promise<void> {
  // The core comes first: if it rejects, tracking in this window stays as it was.
  await zarn.app.setTelemetryEnabled(enabled);
  await setTrackingEnabled(enabled);
}

/** What the application does on this computer. Some of it is stored for the computer, the rest for the user. */
export function LocalPreferencesSettings() {
  return (
    <>
      <DeviceNameRow />
      <SwitchRow name="mobileConnect" />
      <SwitchRow name="keepAwake" />
      <SwitchRow name="autoLaunch" />
      <SwitchRow name="skillAutoUpdate" />
      <SkillUpdatesRow />
      <SwitchRow name="telemetry" />
      <ArtifactFolderRow />
      <DataFolderRow />
    </>
  );
}

/**
 * The name also selects the texts, so `local.<name>` and `local.<name>.hint` must both exist.
 */
function SwitchRow({ name }: { name: keyof typeof SWITCHES }) {
  const t = useT();
  const state = useCoreSwitch(SWITCHES[name]);
  return (
    <ToggleSection
      title={t(`local.${name}`)}
      desc={t(`local.${name}.hint`)}
      toggleTestid={`local-${name}`}
      {...state}
    />
  );
}

function DataFolderRow() {
  const t = useT();
  // The ellipsis stands in until the folder is known.
  const [dataDir = '…'] = useCoreValue(zarn.app.getDataDir);
  const [disk] = useCoreValue(zarn.app.getDiskStats);
  return (
    <SettingRow label={t('local.dataDir')} hint={dataDir}>
      {disk &&
        `${t('local.dataDir.used')} ${formatBytes(disk.usedBytes)} · ${t('local.dataDir.free')} ${formatBytes(disk.freeBytes)}`}
    </SettingRow>
  );
}

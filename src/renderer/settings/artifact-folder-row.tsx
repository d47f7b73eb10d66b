import { useEffect } from 'react';
import { textOf } from '#shared/lib/fields';
import { zarn } from '../bridge/zarn.ts';
import { useT } from '../preferences/translate.ts';
import { userSwitch } from '../store/index.ts';
import { readStored, writeStored } from '../store/page-storage.ts';
import { Button } from '../ui/button.tsx';
import { useAction } from '../ui/use-action.ts';
import { SettingRow } from './setting-row.tsx';
import { useCoreValue } from './use-core-value.ts';

/** A copy of the core's value, shown until the core responds. */
const ARTIFACT_PATH_KEY = 'zarn.artifactPath';
userSwitch.register({ storageKeys: [ARTIFACT_PATH_KEY] });

/** The folder in which new tasks get their own folders. */
export function ArtifactFolderRow() {
  const t = useT();
  const [root, setRoot] = useCoreValue(zarn.workspaces.getDefaultRoot);
  const { busy, error, run } = useAction();
  const artifactPath = root ?? textOf(readStored(localStorage, ARTIFACT_PATH_KEY));

  useEffect(() => {
    if (root) writeStored(localStorage, ARTIFACT_PATH_KEY, root);
  }, [root]);

  async function pickPath() {
    const path = await zarn.files.selectDirectory(artifactPath).catch(() => null);
    if (!path) return;
    // The core refuses some folders, such as the home folder.
    await zarn.workspaces.setDefaultRoot(path);
    setRoot(path);
  }

  const hint = (
    <>
      {artifactPath ?? '…'}
      {error && (
        <span role="alert" data-error>
          {error}
        </span>
      )}
    </>
  );
  return (
    <SettingRow label={t('local.artifactPath')} hint={hint}>
      <Button
        title={t('local.artifactPath')}
        disabled={busy}
        onClick={() => void run(pickPath, t('local.artifactPath.failed'))}
      >
        {t('local.artifactPath.change')}
      </Button>
    </SettingRow>
  );
}

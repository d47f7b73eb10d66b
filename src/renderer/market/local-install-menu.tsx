/*
 * Offers to install skills from a folder or a ZIP file. Both entries run the same sequence: pick a
 * path, install, have the parent reload its list, then show a toast and report failed
 * dependencies. A failure along the way goes to the parent's message instead.
 */
import { FileArchive, FolderOpen, Plus } from 'lucide-react';
import { useState } from 'react';
import type { SkillRecord } from '#shared/skills/skills';
import { friendlyIpcErrorMessage } from '../bridge/errors.ts';
import { zarn } from '../bridge/zarn.ts';
import { showToast } from '../store/index.ts';
import { Button } from '../ui/button.tsx';
import { Menu, MenuItem } from '../ui/menu.tsx';
import { Spinner } from '../ui/spinner.tsx';
import { installNotice } from './install-notice.ts';
import { reportFailedDependencies } from './skill-dependencies.tsx';

interface LocalInstallMenuProps {
  /** Resolves to the skills that are installed now, if they are known. */
  onInstalled(): Promise<SkillRecord[] | undefined>;
  showMessage(text: string): void;
}

export function LocalInstallMenu({ onInstalled, showMessage }: LocalInstallMenuProps) {
  const [isBusy, setBusy] = useState(false);

  async function install(kind: 'folder' | 'zip'): Promise<void> {
    // Removes the message of an earlier attempt.
    showMessage('');
    try {
      const path = await zarn.skills.pickLocal(kind);
      // No path means nothing was picked. The `finally` still runs, which is harmless as the
      // button isn't busy yet.
      if (!path) return;
      setBusy(true);
      const skills = await zarn.skills.installLocal(path);
      // The reload is awaited first because the notice needs the current switches to tell which
      // updated skills are still off. If the list is unknown, the notice leaves that part out.
      showToast(installNotice(skills, await onInstalled()));
      for (const { slug, name } of skills) reportFailedDependencies(slug, name);
    } catch (error) {
      showMessage(friendlyIpcErrorMessage(error, '安装失败，请稍后重试'));
    } finally {
      setBusy(false);
    }
  }

  return (
    <Menu align="end" trigger={<Button disabled={isBusy}>{isBusy ? <Spinner /> : <Plus />}添加技能</Button>}>
      <MenuItem icon={<FolderOpen />} onSelect={() => void install('folder')}>
        从文件夹安装
      </MenuItem>
      <MenuItem icon={<FileArchive />} onSelect={() => void install('zip')}>
        从 ZIP 安装
      </MenuItem>
    </Menu>
  );
}

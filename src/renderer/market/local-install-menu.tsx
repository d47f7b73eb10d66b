import { FileArchive, FolderOpen, Plus } from 'lucide-react';
import { useState } from 'react';
import { friendlyIpcErrorMessage } from '../bridge/errors.ts';
import { zarn } from '../bridge/zarn.ts';
import { showToast } from '../store/index.ts';
import { Button } from '../ui/button.tsx';
import { Menu, MenuItem } from '../ui/menu.tsx';
import { Spinner } from '../ui/spinner.tsx';
import { reportFailedDependencies } from './skill-dependencies.tsx';

interface LocalInstallMenuProps {
  onInstalled(): Promise<unknown>;
  showMessage(text: string): void;
}

const namesOf = (skills: { name: string }[]) => skills.map(({ name }) => `「${name}」`).join('');

export function LocalInstallMenu({ onInstalled, showMessage }: LocalInstallMenuProps) {
  const [isBusy, setBusy] = useState(false);

  async function install(kind: 'folder' | 'zip'): Promise<void> {
    showMessage('');
    try {
      const path = await zarn.skills.pickLocal(kind);
      if (!path) return;
      setBusy(true);
      const skills = await zarn.skills.installLocal(path);
      await onInstalled();
      const updated = skills.filter(({ isUpdate }) => isUpdate);
      const added = skills.filter(({ isUpdate }) => !isUpdate);
      // Without a recycle bin, Windows has asked the user whether to delete it for good.
      const place = updated.some(({ isOldTrashed }) => isOldTrashed) ? '，旧版可到回收站查找' : '';
      const results = [
        ...(added.length > 0 ? [`${namesOf(added)}已安装`] : []),
        ...(updated.length > 0 ? [`${namesOf(updated)}已更新，替换了原来的同名技能${place}`] : []),
      ];
      showToast(results.join('；'));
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

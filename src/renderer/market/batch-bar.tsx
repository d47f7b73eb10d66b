/*
 * Shows the row of actions for batch mode: select or clear all, switch on, switch off, and
 * uninstall. The selected ids are held by the parent, while the bar keeps just the state of its
 * confirmation. On every render the ids are matched against the installed list, and the resulting
 * records, with the store's functions bundled as `deps`, go to the batch actions.
 */
import { useState } from 'react';
import type { SkillRecord } from '#shared/skills/skills';
import { zarn } from '../bridge/zarn.ts';
import { useAppStore } from '../store/index.ts';
import { Button } from '../ui/button.tsx';
import { setSelectedSkillsEnabled, uninstallSelectedSkills } from './batch-actions.ts';
import type { InstalledSkills } from './installed-store.ts';
import { CONNECTOR_INSTRUCTIONS_NOTE, UninstallConfirmModal, uninstallText } from './skill-detail-modal.tsx';
import styles from './market.module.css';

interface BatchBarProps {
  installed: InstalledSkills;
  selectedIds: string[];
  onSelect(ids: string[]): void;
  showMessage(text: string): void;
}

export function BatchBar({ installed, selectedIds, onSelect, showMessage }: BatchBarProps) {
  const [isConfirming, setConfirming] = useState(false);
  const { installedSkills, busyIds } = installed;
  const { dropSkillChips } = useAppStore.getState();
  const deps = { ...installed, skills: zarn.skills, dropSkillChips, showMessage };
  // An id that is no longer in the installed list drops out here, so the count and the actions
  // cover existing skills.
  const selected = installedSkills.filter(({ id }) => selectedIds.includes(id));
  const removable = selected.filter(({ source }: SkillRecord) => source !== 'builtin');
  // One removable connector skill is enough to append the note; a selected builtin doesn't count.
  const note = removable.some(({ connectorId }) => connectorId) ? CONNECTOR_INSTRUCTIONS_NOTE : '';
  const isAll = selected.length === installedSkills.length;
  // A single busy skill in the selection blocks all three actions.
  const disabled = selected.length === 0 || selected.some(({ id }) => busyIds.has(id));

  function uninstall(): void {
    setConfirming(false);
    // The selection is cleared before the uninstall starts, which still works because `selected`
    // holds this render's records. With nothing but builtins selected, the ticks stay.
    if (removable.length > 0) onSelect([]);
    void uninstallSelectedSkills(deps, selected);
  }

  return (
    <div className={styles.batchBar} role="group" aria-label="批量操作">
      <span>已选 {selected.length} 个</span>
      <Button small onClick={() => onSelect(isAll ? [] : installedSkills.map(({ id }) => id))}>
        {isAll ? '取消全选' : '全选'}
      </Button>
      <Button small disabled={disabled} onClick={() => void setSelectedSkillsEnabled(deps, selected, true)}>
        开启
      </Button>
      <Button small disabled={disabled} onClick={() => void setSelectedSkillsEnabled(deps, selected, false)}>
        关闭
      </Button>
      <Button small disabled={disabled} onClick={() => (removable.length > 0 ? setConfirming(true) : uninstall())}>
        卸载
      </Button>
      {isConfirming && (
        <UninstallConfirmModal
          text={uninstallText(`这 ${removable.length} 个技能`) + note}
          onCancel={() => setConfirming(false)}
          onConfirm={uninstall}
        />
      )}
    </div>
  );
}

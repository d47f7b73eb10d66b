/*
 * Draws one installed skill as a card with a switch and, beside it, either a menu to uninstall or
 * a checkbox for batch mode. It holds no state: what it shows comes from the props, and each click
 * goes back through a callback. The record supplies the switch, source and version, while
 * `display` supplies the title, icon and description.
 */
import { Ellipsis, Trash2 } from 'lucide-react';
import type { ReactNode } from 'react';
import type { MarketSkill } from '#shared/skills/market';
import type { SkillDepsState, SkillRecord } from '#shared/skills/skills';
import { IconButton } from '../ui/icon-button.tsx';
import { Menu, MenuItem } from '../ui/menu.tsx';
import { Card } from '../ui/page/card-grid.tsx';
import { CardError } from '../ui/page/catalog.tsx';
import { Toggle } from '../ui/toggle.tsx';
import { DependencyFailure, unreadyText } from './skill-dependencies.tsx';
import { SkillCardIcon } from './skill-icon.tsx';
import styles from './market.module.css';

const SOURCE_LABELS = { builtin: '内置', market: '来自市场', local: '本地添加' };

interface InstalledCardProps {
  skill: SkillRecord;
  /** The skill as it is presented. */
  display: MarketSkill;
  /**
   * Locks the switch, the menu and the checkbox together, so a second action can't start from this
   * card while one runs.
   */
  busy: boolean;
  error?: string;
  dependencies?: SkillDepsState['status'];
  /** There is a new version, which would replace what the user has changed. */
  isAdapted?: boolean;
  /** Defined in batch mode. */
  isSelected?: boolean;
  /**
   * Called for a tick as well as for an untick; the parent works out which it was from its own
   * selection.
   */
  onSelect(): void;
  onToggle(): void;
  onRemove(): void;
  onOpen(): void;
}

export function InstalledCard(props: InstalledCardProps) {
  const { skill, display, busy, error, dependencies, isAdapted, isSelected, onSelect, onToggle, onRemove, onOpen } =
    props;
  const { name } = display;
  // Names what a click would do, not the present state: an enabled skill gets "关闭".
  const verb = skill.enabled ? '关闭' : '开启';
  const isBuiltin = skill.source === 'builtin';
  const progress = dependencies === 'installing' && '正在安装依赖';
  // Empty parts are dropped before joining, so a local skill at version 1.0 with nothing else to
  // tell reads "本地添加 · 1.0". A connector's skill is labelled as such whatever its source, and a
  // running dependency install takes the place of the unready text.
  const meta = [
    skill.connectorId ? '来自连接器' : SOURCE_LABELS[skill.source],
    skill.version,
    progress || unreadyText(skill),
    isAdapted && '已修改，不自动更新',
  ]
    .filter(Boolean)
    .join(' · ');
  // One thing is shown at a time: an action's error first, then a failed dependency install, then
  // the meta line. An empty error counts as none, which matters because the store's `run` writes
  // '' when an action starts.
  function footer(): ReactNode {
    if (error) return <CardError text={error} />;
    return dependencies === 'failed' ? <DependencyFailure skill={skill} title={name} /> : meta;
  }
  return (
    <Card
      icon={<SkillCardIcon name={name} icon={display.icon} />}
      title={name}
      description={display.description || '暂无技能描述'}
      footer={footer()}
      dimmed={!skill.enabled}
      openHint="查看技能详情"
      testId="skill-card"
      onOpen={onOpen}
      actions={
        <>
          <Toggle
            label={`${verb} ${name} 自动触发`}
            title={`${verb}自动触发`}
            checked={skill.enabled}
            disabled={busy}
            onChange={onToggle}
          />
          {isSelected === undefined ? (
            <Menu align="end" disabled={busy} trigger={<IconButton icon={Ellipsis} label={`${name} 的更多操作`} />}>
              <MenuItem
                icon={<Trash2 />}
                danger={!isBuiltin}
                disabled={isBuiltin}
                hint={isBuiltin && '内置技能不可卸载'}
                onSelect={onRemove}
              >
                卸载
              </MenuItem>
            </Menu>
          ) : (
            <input
              type="checkbox"
              className={styles.tick}
              aria-label={`选择 ${name}`}
              checked={isSelected}
              disabled={busy}
              onChange={onSelect}
            />
          )}
        </>
      }
    />
  );
}

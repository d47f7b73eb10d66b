/*
 * Draws one skill of the market, with a button that installs it or, once a record exists, tries it
 * out. Whether a record is passed decides most of the card: the button's kind, whether a
 * dependency failure is offered, and whether the unready text may replace the author and usage.
 */
import { Plus } from 'lucide-react';
import type { ReactNode } from 'react';
import type { MarketSkill } from '#shared/skills/market';
import type { SkillDepsState, SkillRecord } from '#shared/skills/skills';
import { Button } from '../ui/button.tsx';
import { Card } from '../ui/page/card-grid.tsx';
import { CardError } from '../ui/page/catalog.tsx';
import { Spinner } from '../ui/spinner.tsx';
import { INSTALLED_UNKNOWN, canInstallItem, usageLabel } from './market-items.ts';
import { DependencyFailure, unreadyText } from './skill-dependencies.tsx';
import { SkillCardIcon } from './skill-icon.tsx';

interface MarketCardProps {
  item: MarketSkill;
  /** Undefined if the skill isn't installed. */
  record?: SkillRecord;
  dependencies?: SkillDepsState['status'];
  busy: boolean;
  /**
   * False blocks the install button; its tooltip then tells a missing package apart from an
   * installed list that can't be read yet.
   */
  canInstall: boolean;
  error?: string;
  onInstall(): void;
  onTry(): void;
  onOpen(): void;
}

export function MarketCard(props: MarketCardProps) {
  const { item, record, dependencies, error, onOpen } = props;
  // Missing parts leave no separator behind: author "A" with count "8.6K" gives "A · 8.6K次使用", and
  // without a count just "A".
  const meta = [item.author, usageLabel(item.installCount)].filter(Boolean).join(' · ');
  function footer(): ReactNode {
    if (error) return <CardError text={error} />;
    // The failure display needs the record, so without one a failed status falls through to the
    // lines below, whereas a running install is shown either way.
    if (record && dependencies === 'failed') return <DependencyFailure skill={record} title={item.name} />;
    if (dependencies === 'installing') return '正在安装依赖';
    return (record && unreadyText(record)) || meta;
  }
  return (
    <Card
      icon={<SkillCardIcon name={item.name} icon={item.icon} />}
      title={item.name}
      actions={<SkillTryButton {...props} />}
      description={item.description || '暂无技能描述'}
      footer={footer()}
      openHint="查看技能详情"
      testId="skill-card"
      onOpen={onOpen}
    />
  );
}

function SkillTryButton({ item, record, busy, canInstall, onInstall, onTry }: MarketCardProps) {
  const label = `${record ? '试一试' : '安装'} ${item.name}`;
  // An installed skill can be tried even while `busy` is set; that flag affects the install button
  // alone.
  if (record) {
    return (
      <Button small title={label} aria-label={label} onClick={onTry}>
        试一试
      </Button>
    );
  }
  return (
    <Button
      small
      title={!canInstallItem(item) ? '该技能暂未提供安装包' : canInstall ? label : INSTALLED_UNKNOWN}
      aria-label={label}
      disabled={busy || !canInstall}
      onClick={onInstall}
    >
      {busy ? <Spinner /> : <Plus />}
    </Button>
  );
}

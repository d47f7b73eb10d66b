import { Ellipsis, Trash2 } from 'lucide-react';
import type { ExpertRecord } from '#shared/skills/experts';
import { Button } from '../ui/button.tsx';
import { IconButton } from '../ui/icon-button.tsx';
import { Menu, MenuItem } from '../ui/menu.tsx';
import { Card } from '../ui/page/card-grid.tsx';
import { CardError } from '../ui/page/catalog.tsx';
import { Spinner } from '../ui/spinner.tsx';
import { ExpertCardIcon } from './expert-avatars.tsx';

interface ExpertCardProps {
  expert: ExpertRecord;
  /** The expert is among the user's own. */
  added: boolean;
  busy?: boolean;
  error?: string;
  /** Starts work with an added expert, or installs any other. */
  onStart(): void;
  onRemove?(): void;
  onOpen(): void;
}

export function ExpertCard({ expert, added, busy, error, onStart, onRemove, onOpen }: ExpertCardProps) {
  const { displayName, profession, tags, available, unavailableReason } = expert;
  const verb = added ? '开始对话' : '召唤';
  const meta = available ? [profession, ...tags].filter(Boolean).join(' · ') : unavailableReason;
  return (
    <Card
      icon={<ExpertCardIcon expert={expert} />}
      title={displayName}
      description={expert.description || '暂无介绍'}
      footer={error ? <CardError text={error} /> : meta}
      openHint="查看专家详情"
      testId="expert-card"
      onOpen={onOpen}
      actions={
        <>
          <Button
            small
            aria-label={`${verb} ${displayName}`}
            disabled={busy || !(added || available)}
            onClick={onStart}
          >
            {busy && <Spinner />}
            {verb}
          </Button>
          {onRemove && (
            <Menu align="end" trigger={<IconButton icon={Ellipsis} label={`${displayName} 的更多操作`} />}>
              <MenuItem icon={<Trash2 />} danger onSelect={onRemove}>
                移除
              </MenuItem>
            </Menu>
          )}
        </>
      }
    />
  );
}

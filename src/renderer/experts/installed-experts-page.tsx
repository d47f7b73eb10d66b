import { ChevronLeft, UserRound } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { useNavigate } from 'react-router-dom';
import type { ExpertRecord } from '#shared/skills/experts';
import { buildMyExpertsList } from '../store/experts/expert-lists.ts';
import { useExpertStore } from '../store/index.ts';
import { Button } from '../ui/button.tsx';
import { IconButton } from '../ui/icon-button.tsx';
import { CardGrid } from '../ui/page/card-grid.tsx';
import { LoadingCards } from '../ui/page/catalog.tsx';
import { PageFrame } from '../ui/page/page-frame.tsx';
import { EmptyState, FailedState } from '../ui/page/page-state.tsx';
import { reportExpertClick, useExpertCatalogRefresh, useExpertErrors, useSummonExpert } from './expert-actions.ts';
import { ExpertCard } from './expert-card.tsx';
import { ExpertDetailOverlay } from './expert-detail-overlay.tsx';

export function InstalledExpertsPage() {
  const { experts, summonedExperts, recentExpertIds, loaded, loadError, refresh, removeFromMyExperts } =
    useExpertStore();
  const mine = buildMyExpertsList(experts, summonedExperts, recentExpertIds);
  const [detailId, setDetailId] = useState<string>();
  const [errors, onError] = useExpertErrors();
  const { summon, loadingId } = useSummonExpert(onError);
  const navigate = useNavigate();
  const toCenter = () => void navigate('/experts');
  useExpertCatalogRefresh();

  function start(expert: ExpertRecord, pos: number): void {
    reportExpertClick('experts', 'try', expert, { tab: '/', pos });
    void summon(expert);
  }

  function remove(expert: ExpertRecord, pos: number): void {
    reportExpertClick('myExperts', 'del_expert', expert, { pos });
    removeFromMyExperts(expert.id);
  }

  function placeholder(): ReactNode {
    if (!loaded) return <LoadingCards label="专家加载中" count={3} />;
    if (loadError) return <FailedState text="专家列表加载失败，请检查网络后重试" onRetry={() => void refresh()} />;
    return (
      <EmptyState
        icon={UserRound}
        text="还没有添加过专家"
        hint="在专家列表点击召唤，对应的专家就会出现在这里"
        action={<Button onClick={toCenter}>返回专家</Button>}
      />
    );
  }

  return (
    <PageFrame
      title={`我的专家 (${mine.length})`}
      data-testid="installed-experts-page"
      before={<IconButton icon={ChevronLeft} label="返回专家中心" onClick={toCenter} />}
    >
      {mine.length === 0 ? (
        placeholder()
      ) : (
        <CardGrid label="我的专家" items={mine} keyOf={({ id }) => id}>
          {(expert, pos) => (
            <ExpertCard
              expert={expert}
              added
              busy={expert.id === loadingId}
              error={errors[expert.id]}
              onStart={() => start(expert, pos)}
              // An installed expert stays in the list.
              onRemove={expert.source === 'local' ? undefined : () => remove(expert, pos)}
              onOpen={() => setDetailId(expert.id)}
            />
          )}
        </CardGrid>
      )}
      <ExpertDetailOverlay expertId={detailId} onClose={() => setDetailId(undefined)} />
    </PageFrame>
  );
}

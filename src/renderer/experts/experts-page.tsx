import { SearchX, UserRound } from 'lucide-react';
import { type ReactNode, useEffect, useState } from 'react';
import { useNavigate, useParams, useSearchParams } from 'react-router-dom';
import type { ExpertRecord, ExpertType } from '#shared/skills/experts';
import { ALL_COLUMN_NAME } from '#shared/skills/gallery';
import { useExpertStore } from '../store/index.ts';
import { Button } from '../ui/button.tsx';
import { Choice } from '../ui/choice.tsx';
import { CardGrid } from '../ui/page/card-grid.tsx';
import { LoadingCards, PageBanner } from '../ui/page/catalog.tsx';
import { PageFrame } from '../ui/page/page-frame.tsx';
import { EmptyState, FailedState } from '../ui/page/page-state.tsx';
import { PageTabs } from '../ui/page/page-tabs.tsx';
import { SearchField } from '../ui/page/search-field.tsx';
import {
  reportExpertClick,
  useExpertCatalogRefresh,
  useExpertErrors,
  useInstallExpert,
  useSummonExpert,
} from './expert-actions.ts';
import { ExpertCard } from './expert-card.tsx';
import { ExpertDetailOverlay } from './expert-detail-overlay.tsx';
import { type ExpertSort, marketContentToExpert, matchesQuery, SORT_OPTIONS, sortedItems } from './market-content.ts';
import styles from './experts.module.css';

const TABS = [
  { id: 'agent', label: '专家' },
  { id: 'team', label: '专家团' },
] as const;

const pathOf = (type: ExpertType | undefined) => (type === 'team' ? '/experts?type=team' : '/experts');

/** The expert center with the details of the route's expert open. */
export function ExpertDetailRoute() {
  const { id } = useParams();
  const type = useExpertStore((state) => state.byId(id)?.type);
  const navigate = useNavigate();
  return <ExpertsPage key={id} initialDetailId={id} onCloseDetail={() => void navigate(pathOf(type))} />;
}

export function ExpertsPage({ initialDetailId, onCloseDetail }: { initialDetailId?: string; onCloseDetail?(): void }) {
  const type = useSearchParams()[0].get('type') === 'team' ? 'team' : 'agent';
  const { pageColumns, summonedExperts, byId } = useExpertStore();
  const { isLoading, hasFailed, reload } = usePageColumns();
  const [query, setQuery] = useState('');
  const [sort, setSort] = useState<ExpertSort>('default');
  const [chosenColumn, setColumn] = useState(ALL_COLUMN_NAME);
  const [detailId, setDetailId] = useState(initialDetailId);
  const [errors, onError] = useExpertErrors();
  const { install, installing } = useInstallExpert(onError);
  const { summon, loadingId } = useSummonExpert(onError);
  const navigate = useNavigate();
  useExpertCatalogRefresh();

  const names = [...new Set([ALL_COLUMN_NAME, ...pageColumns[type].map(({ columnName }) => columnName)])].filter(
    Boolean,
  );
  const tab = names.includes(chosenColumn) ? chosenColumn : ALL_COLUMN_NAME;
  const columns = pageColumns[type].filter(({ columnName }) => tab === ALL_COLUMN_NAME || columnName === tab);
  const experts = sortedItems(columns, sort)
    .map((item) => marketContentToExpert(item, type, byId(item.id)))
    .filter((expert) => matchesQuery(expert, query));
  const isAdded = ({ id, source }: ExpertRecord) => id in summonedExperts || source === 'local';

  function start(expert: ExpertRecord, pos: number): void {
    if (!isAdded(expert)) return void install(expert, { tab, pos });
    reportExpertClick('experts', 'try', expert, { tab, pos });
    void summon(expert);
  }

  function content(): ReactNode {
    // Stored columns may be incomplete.
    if (experts.length === 0 && isLoading) return <LoadingCards label="专家加载中" />;
    // The gallery always has experts and teams. One of the two requests can fail alone.
    if (pageColumns[type].length === 0)
      return <FailedState text="专家列表加载失败，请检查网络后重试" onRetry={reload} />;
    if (experts.length === 0) return <EmptyState icon={SearchX} text="没有匹配的专家" hint="换个关键词或分类试试" />;
    return (
      <CardGrid label="专家" items={experts} keyOf={({ id }) => id}>
        {(expert, pos) => (
          <ExpertCard
            expert={expert}
            added={isAdded(expert)}
            busy={installing.has(expert.id) || expert.id === loadingId}
            error={errors[expert.id]}
            onStart={() => start(expert, pos)}
            onOpen={() => setDetailId(expert.id)}
          />
        )}
      </CardGrid>
    );
  }

  return (
    <PageFrame
      title="专家中心"
      lead="请一位专家，或让一个专家团分工完成任务。"
      data-testid="experts-page"
      actions={
        <>
          <SearchField placeholder="搜索专家" value={query} onChange={setQuery} />
          <Button onClick={() => void navigate('/experts/installed')}>
            <UserRound />
            我的专家
          </Button>
        </>
      }
    >
      {!isLoading && hasFailed && pageColumns[type].length > 0 && (
        <PageBanner
          text="专家列表刷新失败，显示的内容可能不完整或已过时"
          action={
            <Button small onClick={() => void reload()}>
              重试
            </Button>
          }
        />
      )}
      <PageTabs
        label="类型"
        tabs={TABS}
        value={type}
        onChange={(chosen) => void navigate(pathOf(chosen), { replace: true })}
      >
        <div className={styles.columns}>
          <Choice
            label="分类"
            options={names.map((name) => ({ value: name, label: name }))}
            value={tab}
            onChange={setColumn}
          />
          <Choice label="排序" options={SORT_OPTIONS} value={sort} onChange={setSort} />
        </div>
        {content()}
      </PageTabs>
      <ExpertDetailOverlay
        expertId={detailId}
        onClose={() => {
          setDetailId(undefined);
          onCloseDetail?.();
        }}
      />
    </PageFrame>
  );
}

function usePageColumns() {
  const [isLoading, setLoading] = useState(true);
  const hasFailed = useExpertStore((state) => state.pageColumnsLoadedAt === 0);
  const { refreshPageColumns, refresh } = useExpertStore.getState();
  useEffect(() => void refreshPageColumns().then(() => setLoading(false)), [refreshPageColumns]);

  async function reload(): Promise<void> {
    setLoading(true);
    void refresh();
    await refreshPageColumns(true);
    setLoading(false);
  }

  return { isLoading, hasFailed, reload };
}

/*
 * Shows the skill market with search, categories, featured picks and a detail dialog. The market
 * store supplies the page and useInstalledSkills the local records; stateOf joins the two for one
 * item on each render, so cards and dialog agree. The list is narrowed first by tab and then by
 * query. Installing goes through useMarketInstall, whose consent dialog this page must render,
 * while removal goes from the detail dialog through a confirmation to the installed skills.
 */
import { LayoutGrid, RefreshCw, SearchX } from 'lucide-react';
import { type ReactNode, useEffect, useMemo, useState } from 'react';
import { useNavigate } from 'react-router-dom';
import type { MarketSkill } from '#shared/skills/market';
import { ORVASH_PAGE, reportClick } from '../analytics/index.ts';
import { showToast } from '../store/index.ts';
import { Button } from '../ui/button.tsx';
import { CardGrid } from '../ui/page/card-grid.tsx';
import { LoadingCards, PageBanner } from '../ui/page/catalog.tsx';
import { PageSection } from '../ui/page/page-frame.tsx';
import { EmptyState, FailedState } from '../ui/page/page-state.tsx';
import { PageTabs } from '../ui/page/page-tabs.tsx';
import { SearchField } from '../ui/page/search-field.tsx';
import { MarketCard } from './market-card.tsx';
import { MarketFrame } from './market-frame.tsx';
import {
  ALL_TAB,
  categoryTabs,
  featuredItems,
  findInstalled,
  firstExampleName,
  itemsOfTab,
  searchItems,
  canInstallItem,
} from './market-items.ts';
import { useSharedMarketQuery, useSkillMarketStore } from './market-store.ts';
import { useDependencyStatus } from './skill-dependencies.tsx';
import { SkillDetailModal, UninstallConfirmModal, uninstallText } from './skill-detail-modal.tsx';
import { openSkillConversation, useInstalledSkills } from './use-installed-skills.ts';
import { useMarketInstall } from './use-market-install.tsx';

const FEATURED_COUNT = 3;

export function SkillsPage() {
  const { page, loading, loaded, loadError, refresh } = useSkillMarketStore();
  const [query, setQuery] = useSharedMarketQuery();
  // The choice is kept even if a refresh drops that category. Until it returns, activeTab falls
  // back to ALL_TAB.
  const [chosenTab, setTab] = useState(ALL_TAB);
  // Holds the market item alone. Whether it is installed or busy is derived again on each render,
  // so an open dialog follows an installation.
  const [detailSkill, setDetailSkill] = useState<MarketSkill>();
  const [removeTarget, setRemoveTarget] = useState<MarketSkill>();
  const navigate = useNavigate();
  // Every visit asks for a fresh page. The store ignores the call if a refresh is already running.
  useEffect(() => void refresh(), [refresh]);

  const tabs = categoryTabs(page);
  const activeTab = tabs.includes(chosenTab) ? chosenTab : ALL_TAB;
  const tabItems = useMemo(() => itemsOfTab(page, activeTab), [page, activeTab]);
  const items = useMemo(() => searchItems(tabItems, query), [tabItems, query]);
  const installed = useInstalledSkills();
  const { installSkill, consentDialog } = useMarketInstall(installed, activeTab);
  const recordOf = (item: MarketSkill) => findInstalled(installed.installedSkills, item);
  const dependenciesOf = useDependencyStatus();
  // Busy marks and errors are looked up by the market item's id, the same id that installing and
  // uninstalling pass on, and not by the id of the installed record.
  function stateOf(item: MarketSkill) {
    const record = recordOf(item);
    const dependencies = dependenciesOf(record);
    // An install would replace the skill, with what the user has changed in it.
    const canInstall = canInstallItem(item) && installed.isLoaded && !installed.hasFailed;
    const [busy, error] = [installed.busyIds.has(item.id), installed.actionErrors.get(item.id)];
    return { record, dependencies, busy, error, canInstall };
  }

  // The record is needed for its name, which the conversation uses to invoke the skill and which
  // may differ from the market title. An undefined example is replaced by the item's first one.
  function trySkill(item: MarketSkill, example = firstExampleName(item)): void {
    const record = recordOf(item);
    if (record) openSkillConversation(navigate, record.name, example);
    else showToast('你还未安装该技能，请先完成安装', 3000);
  }

  // The confirmation closes before the uninstall starts, while the detail dialog stays open until
  // it succeeds. If it fails, the dialog is still there to show the error from stateOf.
  async function uninstallFromDetail(item: MarketSkill): Promise<void> {
    const { id, name, description } = item;
    reportClick(ORVASH_PAGE.skillDetail, { aid: 'del_skill', text: name, cid: id, ext_info: description });
    setRemoveTarget(undefined);
    if (await installed.uninstall(recordOf(item), id)) setDetailSkill(undefined);
  }

  // Shared by the featured row and the main grid. The position serves the click reports and has no
  // effect on what is installed.
  const card = (item: MarketSkill, pos: number) => (
    <MarketCard
      item={item}
      {...stateOf(item)}
      onOpen={() => setDetailSkill(item)}
      onInstall={() => installSkill(item, pos)}
      onTry={() => {
        const { id: cid, name: text, description: ext_info } = item;
        reportClick(ORVASH_PAGE.skills, { aid: 'try', text, tab: activeTab, cid, ext_info, pos });
        trySkill(item);
      }}
    />
  );
  const retry = (
    <Button small disabled={loading} onClick={() => void refresh()}>
      重试
    </Button>
  );

  // The order of the checks matters. Before the effect has started the first refresh, loading is
  // still false, so loaded is checked too; otherwise the empty state would flash. A market that
  // answers with empty columns sets no error and thus reaches the empty state if there is no
  // earlier page. Once a page exists, a failed refresh adds a banner and leaves the content in
  // place.
  function content(): ReactNode {
    if (!page && (loading || !loaded)) return <LoadingCards label="技能加载中" />;
    if (!page && loadError) return <FailedState text="技能市场加载失败，请检查网络后重试" onRetry={refresh} />;
    if (!page) return <EmptyState text="市场里还没有技能" action={retry} />;
    return (
      <>
        {loadError && <PageBanner text="技能市场刷新失败，显示的内容可能不完整或已过时" action={retry} />}
        {!query.trim() && <FeaturedSkills pool={featuredItems(page)}>{card}</FeaturedSkills>}
        <PageTabs label="分类" tabs={tabs.map((id) => ({ id, label: id }))} value={activeTab} onChange={setTab}>
          {items.length === 0 && loading && <LoadingCards label="技能加载中" />}
          {items.length === 0 && !loading && (
            <EmptyState icon={SearchX} text="没有匹配的技能" hint="换个关键词或分类试试" />
          )}
          {items.length > 0 && (
            <CardGrid label="技能" items={items} keyOf={({ id }) => id}>
              {card}
            </CardGrid>
          )}
        </PageTabs>
      </>
    );
  }

  // The consent dialog has one of two places: inside the detail dialog if that is open, so that it
  // takes Escape and outside clicks for itself, or else directly on the page. The confirmation
  // exists only inside the detail dialog.
  return (
    <MarketFrame
      title="技能"
      lead="装上技能，助手就学会一类新的工作。"
      data-testid="skills-page"
      actions={
        <>
          <SearchField placeholder="搜索技能" value={query} onChange={setQuery} />
          <Button onClick={() => void navigate('/skills/installed')}>
            <LayoutGrid />
            已安装
          </Button>
        </>
      }
    >
      {content()}
      {detailSkill ? (
        <SkillDetailModal
          skill={detailSkill}
          {...stateOf(detailSkill)}
          onInstall={() => installSkill(detailSkill)}
          onRemove={() => setRemoveTarget(detailSkill)}
          onTry={(example = firstExampleName(detailSkill)) => {
            // The default example is resolved here already, so that the report names the one that
            // is then tried.
            const { id: cid, name: text } = detailSkill;
            reportClick(ORVASH_PAGE.skillDetail, { aid: 'try', text, cid, ext_info: example ?? '' });
            trySkill(detailSkill, example);
          }}
          onClose={() => setDetailSkill(undefined)}
        >
          {removeTarget && (
            <UninstallConfirmModal
              text={uninstallText(`「${removeTarget.name}」`)}
              onCancel={() => setRemoveTarget(undefined)}
              onConfirm={() => void uninstallFromDetail(removeTarget)}
            />
          )}
          {consentDialog}
        </SkillDetailModal>
      ) : (
        consentDialog
      )}
    </MarketFrame>
  );
}

/**
 * Pages through the pool in steps of FEATURED_COUNT and wraps at the end, so the order is fixed
 * and not random.
 */
function FeaturedSkills({
  pool,
  children,
}: {
  pool: MarketSkill[];
  children(item: MarketSkill, pos: number): ReactNode;
}) {
  const [round, setRound] = useState(0);
  if (pool.length === 0) return null;
  // With 7 items, round 2 starts at 6 % 7 = 6 and shows the items 6, 0 and 1. The remainder also
  // keeps the start in range if a refresh shrinks the pool.
  const start = (round * FEATURED_COUNT) % pool.length;
  const shown = [...pool.slice(start), ...pool.slice(0, start)].slice(0, FEATURED_COUNT);
  // With three items or fewer, another round would only reorder the same cards, so the button is
  // left out.
  const reshuffle = pool.length > FEATURED_COUNT && (
    <Button small onClick={() => setRound(round + 1)}>
      <RefreshCw />
      换一批
    </Button>
  );
  return (
    <PageSection title="精选" action={reshuffle}>
      <CardGrid label="精选技能" items={shown} keyOf={({ id }) => id}>
        {children}
      </CardGrid>
    </PageSection>
  );
}

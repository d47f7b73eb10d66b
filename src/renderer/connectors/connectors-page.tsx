/*
 * Shows the connector market with category tabs, a search and the details of a chosen connector.
 * The tabs, the visible items and the open details are derived on each render from the directory
 * and the known definitions; the page itself stores only a tab name and an id. The query is shared
 * through the market store. The page also carries out a connection requested by the composer,
 * which arrives as route state.
 */
import { Link, SearchX } from 'lucide-react';
import { type ReactNode, useEffect, useState } from 'react';
import { useLocation, useNavigate } from 'react-router-dom';
import type { ConnectorDefinition } from '#shared/connectors/connectors';
import { connectorMarketDefinitions } from '#shared/connectors/lists';
import { fieldsOf } from '#shared/lib/fields';
import { MarketFrame } from '../market/market-frame.tsx';
import { useSharedMarketQuery } from '../market/market-store.ts';
import { getConnectorDirectoryGeneration, useConnectorDirectoryStore } from '../store/index.ts';
import { Button } from '../ui/button.tsx';
import { CardGrid } from '../ui/page/card-grid.tsx';
import { LoadingCards, PageBanner } from '../ui/page/catalog.tsx';
import { EmptyState, FailedState } from '../ui/page/page-state.tsx';
import { PageTabs } from '../ui/page/page-tabs.tsx';
import { SearchField } from '../ui/page/search-field.tsx';
import { ConnectorCard } from './connector-card.tsx';
import { ConnectorDialogs, InstalledLoadError } from './connector-dialogs.tsx';
import { type Connectors, useConnectors } from './use-connectors.ts';

const ALL_TAB = '全部';

export function ConnectorsPage() {
  const { directory, directoryError, refresh } = useConnectorDirectoryStore();
  const conn = useConnectors();
  const [query, setQuery] = useSharedMarketQuery();
  const [chosenTab, setTab] = useState(ALL_TAB);
  // Looked up in the market on each render, so open details pick up refreshed data and close if
  // the connector is no longer listed.
  const [detailId, setDetailId] = useState<string>();
  const navigate = useNavigate();
  useEffect(() => void refresh(), [refresh]);
  useConnectFromComposer(conn);

  const market = connectorMarketDefinitions(directory, conn.definitions);
  const tabs = categoryTabs(market);
  // A refresh can remove the chosen category. The page then shows all connectors but keeps the
  // choice, which applies again if the category returns.
  const tab = tabs.includes(chosenTab) ? chosenTab : ALL_TAB;
  const items = market.filter((def) => isInTab(def, tab) && matches(def, query));
  const retry = (
    <Button small onClick={() => void refresh()}>
      重试
    </Button>
  );

  function content(): ReactNode {
    // An error takes over the page only if there is no directory to show. With an earlier one the
    // content stays, and a banner reports the failed refresh.
    if (!directory && directoryError) return <FailedState text="连接器加载失败，请检查网络后重试" onRetry={refresh} />;
    if (!directory) return <LoadingCards label="连接器加载中" />;
    if (market.length === 0) return <EmptyState text="市场里还没有连接器" action={retry} />;
    return (
      <>
        {directoryError && <PageBanner text="连接器刷新失败，显示的是上次的内容" action={retry} />}
        <PageTabs label="分类" tabs={tabs.map((id) => ({ id, label: id }))} value={tab} onChange={setTab}>
          {items.length === 0 ? (
            <EmptyState icon={SearchX} text="没有匹配的连接器" hint="换个关键词或分类试试" />
          ) : (
            <CardGrid label="连接器" items={items} keyOf={({ id }) => id}>
              {(def) => <ConnectorCard def={def} conn={conn} onOpen={() => setDetailId(def.id)} />}
            </CardGrid>
          )}
        </PageTabs>
      </>
    );
  }

  return (
    <MarketFrame
      title="连接器"
      lead="连接外部工具，助手就能替你使用它们。"
      data-testid="connectors-page"
      actions={
        <>
          <SearchField placeholder="搜索连接器" value={query} onChange={setQuery} />
          <Button onClick={() => void navigate('/connectors/connected')}>
            <Link />
            已连接
          </Button>
        </>
      }
    >
      <InstalledLoadError />
      {content()}
      <ConnectorDialogs
        conn={conn}
        detail={market.find(({ id }) => id === detailId)}
        onCloseDetail={() => setDetailId(undefined)}
      />
    </MarketFrame>
  );
}

/** The composer sends the user here when a connector needs a prompt. */
function useConnectFromComposer({ connect }: Connectors): void {
  // Route state can hold anything, so the id is used only after the check that it is a string.
  const { connectConnectorId, connectorGeneration } = fieldsOf(useLocation().state);
  const navigate = useNavigate();
  useEffect(() => {
    if (typeof connectConnectorId !== 'string') return;
    // Otherwise a reload or the back button would connect again.
    void navigate('/connectors', { replace: true });
    // A request made under another directory generation is dropped. The navigation above clears
    // the route state, so the effect's next run ends at the type check.
    if (connectorGeneration === getConnectorDirectoryGeneration()) void connect(connectConnectorId);
  }, [connectConnectorId, connectorGeneration, connect, navigate]);
}

function categoryTabs(market: ConnectorDefinition[]): string[] {
  // Sorting comes before removing duplicates, as a Set keeps the first of equal names: A with
  // order 2, B with 1 and A with 0 give the tabs 全部, A, B. flatMap returns a new array, so the
  // sort leaves the definitions untouched.
  const categories = market.flatMap((def) => def.categories ?? []).sort((a, b) => a.order - b.order);
  return [...new Set([ALL_TAB, ...categories.map(({ name }) => name).filter(Boolean)])];
}

function isInTab({ categories = [] }: ConnectorDefinition, tab: string): boolean {
  // A connector without categories appears only under the tab for all.
  return tab === ALL_TAB || categories.some(({ name }) => name === tab);
}

function matches({ id, name, description = '' }: ConnectorDefinition, query: string): boolean {
  // An empty or blank query matches everything, since each text includes the empty string.
  // Otherwise case and outer spaces don't count: " DOC " finds the id "docs".
  return [id, name, description].some((text) => text.toLowerCase().includes(query.trim().toLowerCase()));
}

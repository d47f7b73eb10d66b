/*
 * Lists the connected connectors with a switch on each card and opens their details in a dialog.
 * The list is derived on each render from the states in conn, the directory and the known
 * definitions, so the page keeps no copy that could go stale. Mounting the page starts a refresh
 * of the directory.
 */
import { ChevronLeft, PackageOpen, Plug } from 'lucide-react';
import { type ReactNode, useEffect, useState } from 'react';
import { useNavigate } from 'react-router-dom';
import type { ConnectorDefinition } from '#shared/connectors/connectors';
import { connectedConnectorDefinitions } from '#shared/connectors/lists';
import { useConnectorDirectoryStore } from '../store/index.ts';
import { Button } from '../ui/button.tsx';
import { IconButton } from '../ui/icon-button.tsx';
import { CardGrid } from '../ui/page/card-grid.tsx';
import { PageFrame } from '../ui/page/page-frame.tsx';
import { EmptyState, LoadingState } from '../ui/page/page-state.tsx';
import { ConnectorCard } from './connector-card.tsx';
import { ConnectorDialogs, InstalledLoadError } from './connector-dialogs.tsx';
import { useConnectors } from './use-connectors.ts';

export function ConnectedConnectorsPage() {
  const { directory, directoryError, installedLoadError, refresh } = useConnectorDirectoryStore();
  const conn = useConnectors();
  // Holds the definition and not an id to look up in the list, so the details stay open even if
  // the connector drops out of the list, for example on unbinding.
  const [detail, setDetail] = useState<ConnectorDefinition>();
  const navigate = useNavigate();
  // The void operator drops the promise, which React would otherwise take for a cleanup function.
  useEffect(() => void refresh(), [refresh]);
  const connected = connectedConnectorDefinitions(conn.states, directory, conn.definitions);
  const toMarket = () => void navigate('/connectors');

  function content(): ReactNode {
    // Either source of definitions is enough to go on. A directory error ends the wait as well, or
    // else the page would load forever.
    const awaitsDefinitions = conn.definitions.length === 0 && !directory && !directoryError;
    if (conn.loading || awaitsDefinitions) return <LoadingState text="正在获取连接器状态…" />;
    // The banner above already tells of the error. The empty state would claim that nothing is
    // connected, which isn't known after a failed load.
    if (connected.length === 0 && installedLoadError) return null;
    if (connected.length === 0) {
      return (
        <EmptyState
          icon={PackageOpen}
          text="还没有连接外部工具"
          hint="返回连接器，安装并连接需要的外部工具"
          action={<Button onClick={toMarket}>返回连接器</Button>}
        />
      );
    }
    // One or two cards are held to two columns; from three on, no limit is passed.
    return (
      <CardGrid
        label="已连接的连接器"
        items={connected}
        maxColumns={connected.length < 3 ? 2 : undefined}
        keyOf={({ id }) => id}
      >
        {(def) => <ConnectorCard def={def} conn={conn} showToggle onOpen={() => setDetail(def)} />}
      </CardGrid>
    );
  }

  return (
    <PageFrame
      before={<IconButton icon={ChevronLeft} label="返回连接器" onClick={toMarket} />}
      title={
        <>
          <Plug aria-hidden />
          已连接 ({connected.length})
        </>
      }
      data-testid="connected-connectors-page"
    >
      <InstalledLoadError />
      {content()}
      <ConnectorDialogs conn={conn} detail={detail} onCloseDetail={() => setDetail(undefined)} />
    </PageFrame>
  );
}

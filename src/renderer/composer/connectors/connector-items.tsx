import { Settings2, X } from 'lucide-react';
import { useEffect } from 'react';
import { useNavigate } from 'react-router-dom';
import type { ConnectorDefinition } from '#shared/connectors/connectors';
import { connectorMenuDefinitions } from '#shared/connectors/lists';
import { zarn } from '../../bridge/zarn.ts';
import {
  authorizationHint,
  connectorPhase,
  isConnectorBusy,
  isConnectorConnected,
} from '../../store/connectors/directory-store.ts';
import { useComposerConnectors, useConnectorDirectoryStore } from '../../store/index.ts';
import { MenuItem, MenuSeparator } from '../../ui/menu.tsx';
import { Spinner } from '../../ui/spinner.tsx';
import { connectConnector, refreshConnectors } from './connect-connector.ts';
import { ConnectorImage } from './connector-image.tsx';

/** A click selects a connected connector for the next turns, and connects any other. */
export function ConnectorItems() {
  const { states, phase, directory, definitions, refresh } = useConnectorDirectoryStore();
  const { selectedIds, toggle, clear } = useComposerConnectors();
  const navigate = useNavigate();
  useEffect(() => void Promise.all([refresh(), refreshConnectors()]), [refresh]);
  useEffect(() => zarn.connectors.onChanged(() => void refreshConnectors()), []);
  const listed = connectorMenuDefinitions(states, directory, definitions);

  function item(def: ConnectorDefinition) {
    const { id, name, icon } = def;
    const isConnected = isConnectorConnected(states[id]);
    const present = connectorPhase({ phase, states }, id);
    const isBusy = isConnectorBusy(present);
    const progress = present === 'unbinding' ? '正在解绑…' : (authorizationHint(states[id]) ?? '正在连接…');
    const signInOffer = states[id]?.needsNewSignIn ? '点击重新登录' : '点击连接';
    const offer = states[id]?.bound ? '已禁用，点击启用' : signInOffer;
    return (
      <MenuItem
        key={id}
        icon={isBusy ? <Spinner /> : <ConnectorImage id={id} remoteIcon={icon} />}
        hint={isBusy ? progress : !isConnected && offer}
        checked={isConnected && selectedIds.includes(id)}
        keepsOpen
        onSelect={() => (isConnected ? toggle(id) : void connectConnector(def, navigate))}
      >
        {name}
      </MenuItem>
    );
  }

  return (
    <>
      <MenuItem icon={<Settings2 />} onSelect={() => void navigate('/connectors')}>
        管理连接器
      </MenuItem>
      {selectedIds.length > 0 && (
        <MenuItem icon={<X />} onSelect={clear}>
          不指定连接器
        </MenuItem>
      )}
      {listed.length > 0 && <MenuSeparator />}
      {listed.map(item)}
    </>
  );
}

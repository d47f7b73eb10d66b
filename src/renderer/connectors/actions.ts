/*
 * Provides the button texts and click handlers that the connector card and the detail dialog
 * share. Connecting goes through enableAndConnect from both startConnect and tryConnectorExample.
 * The handlers don't wait for it; the views follow its progress through conn.
 */
import type { NavigateFunction } from 'react-router-dom';
import type { ConnectorDefinition, ConnectorState } from '#shared/connectors/connectors';
import { ORVASH_PAGE, reportClick } from '../analytics/index.ts';
import {
  type ConnectorPhase,
  connectorPhase,
  isConnectorBusy,
  isConnectorConnected,
} from '../store/connectors/directory-store.ts';
import { getConnectorDirectoryGeneration, useAppStore, useComposerConnectors } from '../store/index.ts';
import type { Connectors } from './use-connectors.ts';

const PHASE_TEXTS = { idle: '', installing: '正在安装…', 'logging-in': '等待授权…', unbinding: '正在解绑…' };

/** The label of the button that connects. */
export function connectLabel(state: ConnectorState | undefined): string {
  return state?.needsNewSignIn ? '重新登录' : '连接';
}

/** Empty while nothing runs. */
export function progressText(phase: ConnectorPhase): string {
  return PHASE_TEXTS[phase];
}

export function startConnect({ id, name }: ConnectorDefinition, conn: Connectors): void {
  reportClick(ORVASH_PAGE.connectors, { aid: 'connect_click', text: name });
  void enableAndConnect(id, conn);
}

async function enableAndConnect(id: string, conn: Connectors): Promise<void> {
  // Taken before the first await and compared before connecting, so that a click made under an
  // earlier directory generation doesn't start a connection in a later one.
  const generation = getConnectorDirectoryGeneration();
  const { disabled, bound } = conn.states[id] ?? {};
  if (disabled && !(await conn.setEnabled(id, true))) return;
  // A connector that is disabled but still bound only needs enabling. It goes on to connect only
  // if an update check has found a new version.
  if (disabled && bound && !conn.update[id]?.newVersion) return;
  if (generation === getConnectorDirectoryGeneration()) await conn.connect(id);
}

/** Opens a new task with the prompt and the connector. If it isn't connected yet, only connects it. */
export function tryConnectorExample(
  { id, name }: ConnectorDefinition,
  prompt: string,
  conn: Connectors,
  navigate: NavigateFunction,
  close: () => void,
): void {
  reportClick(ORVASH_PAGE.connectorDetail, { aid: 'try', text: name, cid: id, ext_info: prompt });
  // The dialog stays open on this path, since close and navigate run only for a connected
  // connector. The busy check keeps a second click from starting another connection.
  if (!isConnectorConnected(conn.states[id])) {
    if (!isConnectorBusy(connectorPhase(conn, id))) void enableAndConnect(id, conn);
    return;
  }
  const { beginNewConversation, setComposerPrefill } = useAppStore.getState();
  const { selectedIds, toggle } = useComposerConnectors.getState();
  beginNewConversation();
  setComposerPrefill(prompt);
  // A toggle would take out a connector that is already selected.
  if (!selectedIds.includes(id)) toggle(id);
  close();
  void navigate('/');
}

import type { NavigateFunction } from 'react-router-dom';
import type { ConnectorDefinition, ConnectorState } from '#shared/connectors/connectors';
import { errorCode, errorMessage } from '#shared/lib/errors';
import { zarn } from '../../bridge/zarn.ts';
import { connectorPhase, isConnectorBusy } from '../../store/connectors/directory-store.ts';
import { getConnectorDirectoryGeneration, showToast, useConnectorDirectoryStore } from '../../store/index.ts';

const directory = useConnectorDirectoryStore.getState;

/** Never rejects. After a failure the states stay as they were. */
export async function refreshConnectors(): Promise<void> {
  await directory().refreshInstalled();
  const { states, installedLoadError } = directory();
  const items = Object.values(states).map(
    ({ id, installed, bound, disabled }) =>
      `${id}(installed=${Number(installed)},bound=${Number(bound)}${disabled ? ',disabled=1' : ''})`,
  );
  const written = installedLoadError
    ? zarn.log.write('error', `[connector-menu] list failed: ${installedLoadError}`)
    : zarn.log.write('info', `[connector-menu] list fetched: ${items.join(' ')}`);
  await written.catch(() => undefined);
}

/** Connects from the composer. A connector that needs a prompt is handed over to the connectors page. */
export async function connectConnector({ id, name }: ConnectorDefinition, navigate: NavigateFunction): Promise<void> {
  const { user, setPhase } = directory();
  if (!user || isConnectorBusy(connectorPhase(directory(), id))) return;
  const generation = getConnectorDirectoryGeneration();
  const isCurrent = () => generation === getConnectorDirectoryGeneration();
  const storeState = (state: ConnectorState) => directory().updateStates((states) => ({ ...states, [id]: state }));
  const handOver = () =>
    void navigate('/connectors', { state: { connectConnectorId: id, connectorGeneration: generation } });
  setPhase(id, 'installing');
  try {
    if (directory().states[id]?.disabled) {
      const enabled = await zarn.connectors.setEnabled(id, true);
      if (!isCurrent()) return;
      storeState(enabled);
      if (enabled.bound) return;
    }
    const { definition, installed } = await directory().prepareDefinition(id);
    if (!isCurrent()) return;
    if (installed?.bound) return storeState(installed);
    const { prereqInput, connectionFields, credentialInput, noAuth } = definition;
    if (prereqInput && directory().states[id]?.prereqReady === false) {
      showToast(`「${name}」需要先安装 Command Line Tools，请到连接器页完成安装`, 6000);
      return handOver();
    }
    if (connectionFields?.length || credentialInput) return handOver();
    const ready = installed ?? (await zarn.connectors.install(id));
    if (!isCurrent()) return;
    if (ready.warning) showToast(ready.warning, 6000);
    if (!noAuth) setPhase(id, 'logging-in');
    const state = noAuth ? ready : await zarn.connectors.login(id);
    if (isCurrent()) storeState(state);
  } catch (error) {
    if (isCurrent() && errorCode(error) !== 'CONNECTOR_CANCELLED')
      showToast(`「${name}」连接失败：${errorMessage(error)}`, 3000);
  } finally {
    if (isCurrent()) setPhase(id, 'idle');
  }
}

/*
 * Renders one connector as a card, along with the status line that the detail dialog reuses. The
 * card looks up state, error and phase in conn by the connector's id. In the footer an error
 * outranks progress, and progress outranks the status; among the controls, progress replaces the
 * buttons with a spinner.
 */
import { useState } from 'react';
import type { ConnectorDefinition, ConnectorState } from '#shared/connectors/connectors';
import { authorizationHint, connectorPhase, isConnectorConnected } from '../store/connectors/directory-store.ts';
import { useAnnouncement } from '../ui/announce.ts';
import { Button } from '../ui/button.tsx';
import { Card } from '../ui/page/card-grid.tsx';
import { CardError } from '../ui/page/catalog.tsx';
import { Spinner } from '../ui/spinner.tsx';
import { Toggle } from '../ui/toggle.tsx';
import { connectLabel, progressText, startConnect } from './actions.ts';
import { ConnectorIcon } from './connector-icon.tsx';
import type { Connectors } from './use-connectors.ts';
import styles from './connectors.module.css';

interface ConnectorCardProps {
  def: ConnectorDefinition;
  conn: Connectors;
  showToggle?: boolean;
  onOpen(): void;
}

export function ConnectorCard({ def, conn, showToggle, onOpen }: ConnectorCardProps) {
  const { id, name } = def;
  const state = conn.states[id];
  const error = conn.error[id];
  const phase = connectorPhase(conn, id);
  // A hint about the authorization replaces the general text of the phase. The idle phase gives an
  // empty text, which counts as no progress below.
  const progress = authorizationHint(state) ?? progressText(phase);
  const [hasBegun, setBegun] = useState(false);
  // Setting state while rendering makes React render again at once, and the check of hasBegun
  // keeps this from looping. The flag is never reset, so success is announced only on a card that
  // has shown progress, not on every connected card when the page opens.
  if (progress && !hasBegun) setBegun(true);
  const outcome = hasBegun && !error && isConnectorConnected(state) && '已连接';
  useAnnouncement((progress || outcome) && `${name}：${progress || outcome}`);

  function control() {
    if (progress) {
      return (
        <>
          <Spinner />
          {phase !== 'unbinding' && conn.canCancel(id) && (
            <Button small onClick={() => void conn.cancel(id)}>
              取消
            </Button>
          )}
        </>
      );
    }
    if (!state?.bound) {
      return (
        <Button small disabled={conn.loading} onClick={() => startConnect(def, conn)}>
          {connectLabel(state)}
        </Button>
      );
    }
    const setEnabled = (enabled: boolean) => void conn.setEnabled(id, enabled);
    // Without showToggle, an enabled connector gets no control here, and a disabled one gets a
    // button to enable it.
    if (showToggle) return <Toggle label={`启用 ${name}`} checked={!state.disabled} onChange={setEnabled} />;
    return (
      state.disabled && (
        <Button small onClick={() => setEnabled(true)}>
          启用
        </Button>
      )
    );
  }

  return (
    <Card
      icon={<ConnectorIcon id={id} remoteIcon={def.icon} />}
      title={name}
      description={def.description || '暂无连接器描述'}
      footer={
        error ? <CardError text={error} /> : progress || <ConnectorStatus state={state} isLoading={conn.loading} />
      }
      dimmed={state?.bound && state.disabled}
      openHint="查看连接器详情"
      testId="connector-card"
      onOpen={onOpen}
      actions={control()}
    />
  );
}

interface ConnectorStatusProps {
  state: ConnectorState | undefined;
  /** No state is known yet. */
  isLoading: boolean;
}

/**
 * The order of the checks decides which text wins: a needed sign-in outranks a pending state, and
 * a disabled connector doesn't show that its last call failed.
 */
export function ConnectorStatus({ state, isLoading }: ConnectorStatusProps) {
  const hasFailed = state?.health === 'error';
  if (state?.needsNewSignIn) return <span className={styles.failed}>需要重新登录</span>;
  // Once a state exists, only its own flag counts, so a reload of the page data doesn't hide a
  // known status.
  if (state ? state.isPending : isLoading) return '正在获取状态…';
  if (state?.isUnknown) return <span className={styles.failed}>暂时无法确认是否已连接</span>;
  // The same health error is worded by binding: here it concerns the installed files, further down
  // the last call.
  if (!state?.bound) return hasFailed ? <span className={styles.failed}>安装文件异常，请重新连接</span> : '未连接';
  if (state.disabled) return '已禁用';
  if (hasFailed) return <span className={styles.failed}>已连接 · 上次调用失败</span>;
  // Missing names are left out along with their separators: with only the userName "u1" this reads
  // "已连接 · u1".
  return (
    <span className={styles.connected}>{['已连接', state.userName, state.corpName].filter(Boolean).join(' · ')}</span>
  );
}

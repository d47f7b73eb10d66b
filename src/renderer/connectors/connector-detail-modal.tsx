/*
 * Shows the details of one connector and picks the actions by its phase: a disabled progress
 * button while something runs, otherwise the buttons to unbind, roll back, try or connect. Every
 * operation goes through conn, so the dialog has no state of its own. Unbinding takes two steps,
 * as the button only raises a flag in conn, and the confirmation shown for that flag does the
 * work.
 */
import { useEffect } from 'react';
import type { ConnectorDefinition } from '#shared/connectors/connectors';
import { ORVASH_PAGE, useOverlayPage } from '../analytics/index.ts';
import { authorizationHint, connectorPhase, isConnectorConnected } from '../store/connectors/directory-store.ts';
import { openInBrowser } from '../store/open-in-browser.ts';
import { Button } from '../ui/button.tsx';
import { ConfirmModal } from '../ui/confirm-modal.tsx';
import { DetailModal, ExamplePrompts } from '../ui/page/catalog.tsx';
import { Spinner } from '../ui/spinner.tsx';
import { connectLabel, progressText, startConnect } from './actions.ts';
import { ConnectorStatus } from './connector-card.tsx';
import { ConnectorIcon } from './connector-icon.tsx';
import type { Connectors } from './use-connectors.ts';
import styles from './connectors.module.css';

interface ConnectorDetailModalProps {
  def: ConnectorDefinition;
  conn: Connectors;
  onClose(): void;
  onTryExample(prompt: string): void;
}

export function ConnectorDetailModal({ def, conn, onClose, onTryExample }: ConnectorDetailModalProps) {
  const { id, name, examples = [] } = def;
  const state = conn.states[id];
  const phase = connectorPhase(conn, id);
  // Unlike on the card, only the phase decides here whether the connector is busy. The
  // authorization hint appears in the sign-in notice instead.
  const progress = progressText(phase);
  // A constant keeps its narrowed type inside the click handler below, where a property read from
  // state would be possibly undefined again.
  const authorizationUrl = state?.authorizationUrl;
  // The result of the check for updates. With a newVersion, its notice brings its own button to
  // connect, since the main button of a connected connector offers to try it.
  const update = conn.update[id];
  // Taken out of conn so that the effect depends on this function alone and a new conn object
  // doesn't repeat the check.
  const { checkUpdate } = conn;
  // Being a boolean, it lets the effect run again when a package version first appears while the
  // dialog is open, but not when one version replaces another.
  const isPackage = state?.packageVersion !== undefined;
  useOverlayPage(ORVASH_PAGE.connectorDetail);
  useEffect(() => {
    if (isPackage) void checkUpdate(id);
  }, [checkUpdate, id, isPackage]);

  // Unbinding can't be cancelled from here, even if canCancel would allow it.
  const whileBusy = (
    <>
      {phase !== 'unbinding' && conn.canCancel(id) && <Button onClick={() => void conn.cancel(id)}>取消</Button>}
      <Button kind="primary" disabled>
        <Spinner />
        {progress}
      </Button>
    </>
  );
  // A connector that needs a new sign-in can be unbound even if it isn't bound at the moment.
  // Without examples, the button to try it passes an empty prompt.
  const whileIdle = (
    <>
      {(state?.bound || state?.needsNewSignIn) && <Button onClick={() => conn.toggleUnbindConfirm(id)}>解绑</Button>}
      {state?.previousVersion && (
        <Button onClick={() => void conn.rollBack(id)}>改用版本 {state.previousVersion}</Button>
      )}
      {isConnectorConnected(state) ? (
        <Button kind="primary" onClick={() => onTryExample(examples[0] ?? '')}>
          试一试
        </Button>
      ) : (
        <Button kind="primary" disabled={conn.loading} onClick={() => startConnect(def, conn)}>
          {connectLabel(state)}
        </Button>
      )}
    </>
  );

  // The examples are disabled while something runs or loads. The confirmation also disappears as
  // soon as there is progress, so unbinding can't be confirmed twice.
  return (
    <DetailModal
      icon={<ConnectorIcon id={id} remoteIcon={def.icon} size={48} />}
      title={name}
      meta={
        <>
          <ConnectorStatus state={state} isLoading={conn.loading} />
          {state?.packageVersion && ` · ${state.packageVersion}`}
        </>
      }
      actions={progress ? whileBusy : whileIdle}
      error={conn.error[id]}
      onClose={onClose}
    >
      <p>{def.description || '暂无连接器描述'}</p>
      <ExamplePrompts prompts={examples} disabled={!!progress || conn.loading} onChoose={onTryExample} />
      {update && !progress && (
        <div className={styles.notice} role="status">
          {update.text}
          {update.newVersion && isConnectorConnected(state) && (
            <Button small onClick={() => startConnect(def, conn)}>
              连接
            </Button>
          )}
        </div>
      )}
      {phase === 'logging-in' && (def.loginHint || authorizationUrl) && (
        <div className={styles.notice} role="status">
          {authorizationHint(state) ?? (def.loginHint || '请在浏览器中完成授权')}
          {authorizationUrl && (
            <Button small onClick={() => openInBrowser(authorizationUrl)}>
              打开授权页面
            </Button>
          )}
        </div>
      )}
      {conn.confirmingUnbind[id] && !progress && (
        <ConfirmModal
          title={`解绑${name}`}
          desc={def.unbindHint ?? '解绑会清除该连接器在本机的授权和技能，再次使用需要重新连接。'}
          confirmText="确认解绑"
          danger
          onClose={() => conn.cancelUnbindConfirm(id)}
          onConfirm={() => void conn.unbind(id)}
        />
      )}
    </DetailModal>
  );
}

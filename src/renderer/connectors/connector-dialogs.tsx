/*
 * Gathers the dialogs that the connector pages have in common. The details follow the page's own
 * choice, whereas the prompts for credentials and prerequisites follow requests in conn, so they
 * can appear without open details. The banner for a failed load is separate, since the pages place
 * it above their content.
 */
import { useNavigate } from 'react-router-dom';
import type { ConnectorDefinition } from '#shared/connectors/connectors';
import { useConnectorDirectoryStore } from '../store/index.ts';
import { Button } from '../ui/button.tsx';
import { PageBanner } from '../ui/page/catalog.tsx';
import { tryConnectorExample } from './actions.ts';
import { ConnectorDetailModal } from './connector-detail-modal.tsx';
import { ConnectorCredentialPrompt, ConnectorPrereqPrompt } from './prompts.tsx';
import type { Connectors } from './use-connectors.ts';

interface ConnectorDialogsProps {
  conn: Connectors;
  /** The connector whose details are open. */
  detail: ConnectorDefinition | undefined;
  onCloseDetail(): void;
}

export function ConnectorDialogs({ conn, detail, onCloseDetail }: ConnectorDialogsProps) {
  const navigate = useNavigate();
  // The keys give each new request a fresh prompt without earlier input. The "/path" suffix keeps
  // the two keys apart if both requests hold the same value.
  return (
    <>
      {detail && (
        <ConnectorDetailModal
          def={detail}
          conn={conn}
          onClose={onCloseDetail}
          onTryExample={(prompt) => tryConnectorExample(detail, prompt, conn, navigate, onCloseDetail)}
        />
      )}
      {conn.credentialRequest && <ConnectorCredentialPrompt key={conn.credentialRequest} conn={conn} />}
      {conn.pathRequest && <ConnectorPrereqPrompt key={`${conn.pathRequest}/path`} conn={conn} />}
    </>
  );
}

export function InstalledLoadError() {
  const { installedLoadError, refreshInstalled } = useConnectorDirectoryStore();
  // Reloads only the installed connectors, not the directory.
  const retry = (
    <Button small onClick={() => void refreshInstalled()}>
      重试
    </Button>
  );
  return installedLoadError && <PageBanner text={installedLoadError} action={retry} />;
}

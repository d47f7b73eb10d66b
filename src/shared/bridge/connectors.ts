import type {
  ConnectorDefinition,
  ConnectorDirectoryResponse,
  ConnectorInstallOptions,
  ConnectorState,
} from '../connectors/connectors.ts';
import { operation, push } from './define.ts';

export const connectors = {
  /** The built-in connectors and the installed packages. */
  definitions: operation<() => Promise<ConnectorDefinition[]>>(),
  list: operation<() => Promise<ConnectorState[]>>(),
  /** A package is found through the directory, so `loadDirectory` must have run since the sign-in. */
  install: operation<(id: string, options?: ConnectorInstallOptions) => Promise<ConnectorState>>(),
  /** Downloads and verifies the directory's version. The next `install` activates it. */
  checkUpdate: operation<(id: string) => Promise<ConnectorState>>(),
  /** Swaps the active version with the one before it. */
  rollback: operation<(id: string) => Promise<ConnectorState>>(),
  /** `credential` is one secret, or for a connector with `connectionFields` the JSON text of their values. */
  login: operation<(id: string, credential?: string) => Promise<ConnectorState>>(),
  unbind: operation<(id: string) => Promise<ConnectorState>>(),
  setEnabled: operation<(id: string, enabled: boolean) => Promise<ConnectorState>>(),
  /** Resolves once the connector's operations and commands have ended. */
  cancel: operation<(id: string) => Promise<void>>(),
  loadDirectory: operation<() => Promise<ConnectorDirectoryResponse>>(),

  changed: push<undefined>(),
};

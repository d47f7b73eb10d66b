import { join } from 'node:path';
import type { ConnectorDirectory, ConnectorInstallOptions, ConnectorState } from '#shared/connectors/connectors';
import { validateConnectorDirectory } from '#shared/connectors/directory';
import type { LegacyConnectors } from '../collaborators.ts';
import { refuse } from '../errors.ts';
import { atomicJson } from '../store/durable.ts';
import { syncConnectorCliConfig } from './command-list.ts';
import { readOrEmpty } from './files.ts';
import { ConnectorService, known } from './service.ts';

/** Adds the check for hidden connectors, the agent's command list, and the snapshots of the cloud's directory. */
export class ConnectorCatalogService extends ConnectorService implements LegacyConnectors {
  restoreDirectory(scope: string): ConnectorDirectory | undefined {
    const file = this.#directoryFile(scope);
    try {
      return validateConnectorDirectory(JSON.parse(readOrEmpty(file)));
    } catch {
      return undefined;
    }
  }

  saveDirectory(scope: string, directory: ConnectorDirectory): void {
    atomicJson(this.#directoryFile(scope), validateConnectorDirectory(directory));
  }

  override async install(id: string, options?: ConnectorInstallOptions): Promise<ConnectorState> {
    assertPublic(id);
    const state = await super.install(id, options);
    await syncConnectorCliConfig(this.context);
    return state;
  }

  override async login(id: string, credential?: string): Promise<ConnectorState> {
    assertPublic(id);
    const state = await super.login(id, credential);
    await syncConnectorCliConfig(this.context);
    return state;
  }

  override async setEnabled(id: string, enabled: boolean): Promise<ConnectorState> {
    const state = await super.setEnabled(id, enabled);
    await syncConnectorCliConfig(this.context);
    return state;
  }

  override async unbind(id: string): Promise<ConnectorState> {
    const state = await super.unbind(id);
    await syncConnectorCliConfig(this.context);
    return state;
  }

  override async resyncSkills(): Promise<void> {
    await super.resyncSkills();
    await syncConnectorCliConfig(this.context);
  }

  #directoryFile(scope: string): string {
    if (!/^[0-9a-f]{64}$/.test(scope)) refuse('连接器目录 scope 无效');
    const root = this.context.options.dovrinRootProvider() ?? refuse('请先登录再查询连接器目录');
    return join(root, 'connector-directory', `${scope}.json`);
  }
}

function assertPublic(id: string): void {
  if (known(id).hidden) refuse(`连接器不允许公开连接: ${id}`);
}

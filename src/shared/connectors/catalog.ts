/*
 * Keeps the built-in connectors in two module-level tables: an ordered array of definitions and a
 * map of runtime specs by id. The exported constants are the same objects under read-only types,
 * so a row added later shows up in them and in both lookups. Code that copied or derived something
 * from the tables earlier doesn't see such a row.
 */
import type { ConnectorDefinition } from './connectors.ts';
import type { ConnectorRuntimeSpec } from './runtime-spec.ts';

export interface ConnectorRow {
  definition: ConnectorDefinition;
  spec: ConnectorRuntimeSpec;
}

/** The content of the file that `ZARN_CONNECTOR_ROWS` names. */
export interface DevConnectorSetup {
  rows: ConnectorRow[];
  npmRegistries: string[];
  github: { clientId: string; site: string };
}

const definitions: ConnectorDefinition[] = [
  {
    id: 'github',
    name: 'GitHub',
    description: '通过 GitHub CLI 查看和管理仓库、议题与拉取请求。连接时，在打开的页面中输入授权码。',
    examples: ['列出分配给我的议题', '总结这个仓库最近合并的拉取请求'],
    skillName: 'gh',
    unbindHint: '解绑会退出本机的 GitHub CLI 登录。',
  },
];

const specs = new Map<string, ConnectorRuntimeSpec>([
  [
    'github',
    {
      id: 'github',
      exeName: 'gh',
      bundledDir: 'connectors/github',
      skillDirs: ['github-cli'],
      statusProbe: {
        args: ['auth', 'status', '--hostname', 'github.com'],
        expect: { type: 'exit-zero' },
        userNameProbe: { args: ['api', 'user'], jsonPath: 'login' },
        signedOutPattern: 'HTTP 401|gh auth login',
      },
      loginKind: 'github-device',
      loginTimeoutMs: 600_000,
      unbind: {
        kind: 'cli-logout',
        args: ['auth', 'logout', '--hostname', 'github.com'],
        accountOption: '--user',
      },
    },
  ],
]);

/** The built-in connectors. Take copies: the core and the window share these rows. */
export const CONNECTOR_CATALOG: readonly ConnectorDefinition[] = definitions;
export const CONNECTOR_RUNTIME_SPECS: ReadonlyMap<string, ConnectorRuntimeSpec> = specs;

/**
 * Returns the shared row itself, so a change to the result changes the catalog.
 */
export function getConnectorDef(id: string): ConnectorDefinition | undefined {
  return definitions.find((definition) => definition.id === id);
}

export function getConnectorRuntimeSpec(id: string): ConnectorRuntimeSpec | undefined {
  return specs.get(id);
}

/** For the development setup, whose tools have no fixed address or digest. A row replaces the one of its id. */
export function addConnectorRows(rows: readonly ConnectorRow[]): void {
  for (const { definition, spec } of rows) {
    const index = definitions.findIndex(({ id }) => id === definition.id);
    // A known id keeps its position, and a new one goes to the end. With only "github" present, a
    // "github" row overwrites index 0, and any other id gets index 1.
    definitions[index < 0 ? definitions.length : index] = definition;
    // The two tables are keyed separately, so a row must carry the same id in its definition and
    // its spec to remain one connector.
    specs.set(spec.id, spec);
  }
}

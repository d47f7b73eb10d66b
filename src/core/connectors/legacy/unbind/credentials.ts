// Removes the sign-ins that vendors' tools leave on the machine when their own logout fails.
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { ConnectorRuntimeSpec } from '#shared/connectors/runtime-spec';
import type { Platform } from '#shell';

const LARK_KEYCHAIN_KEY = 'HKCU\\Software\\LarkCli\\keychain';
const WECOM_CREDENTIAL_FILES = ['bot.enc', 'mcp_config.enc', '.encryption_key'];

type Run = (program: string, args: string[]) => Promise<{ code: number | null; stdout: string }>;

export interface CredentialCleanupDeps {
  run?: Run;
  rmFile?: (path: string) => Promise<void>;
  wecomConfigDir?: string;
  registry?: Pick<NonNullable<Platform['registry']>, 'listNames' | 'remove'>;
}

/** `run` returns undefined on failure, and neither function rejects. */
interface Tools {
  homeDir: string;
  wecomConfigDir?: string;
  run: (program: string, args: string[]) => Promise<string | undefined>;
  rmFile: (path: string) => Promise<void>;
}

export async function cleanupCredentials(
  { id, credentialFiles = [] }: ConnectorRuntimeSpec,
  homeDir: string,
  deps: CredentialCleanupDeps & { run: Run },
): Promise<void> {
  const { run, rmFile = (path) => rm(path, { force: true }), wecomConfigDir, registry } = deps;
  const tools: Tools = {
    homeDir,
    wecomConfigDir,
    run: (program, args) =>
      run(program, args).then(
        ({ code, stdout }) => (code === 0 ? stdout : undefined),
        () => undefined,
      ),
    rmFile: (path) => rmFile(path).catch(() => undefined),
  };
  for (const file of credentialFiles) await tools.rmFile(join(homeDir, file));
  if (id === 'feishu') cleanupLarkCredentials(registry);
  else if (id === 'wecom') await cleanupWecomCredentials(tools);
  else if (id === 'github') await cleanupGhCredentials(tools);
}

/** The app's own secret stays, so that the next sign-in needn't create another app. */
function cleanupLarkCredentials(registry: CredentialCleanupDeps['registry']): void {
  for (const name of registry?.listNames(LARK_KEYCHAIN_KEY) ?? []) {
    const account = Buffer.from(name, 'base64url').toString();
    if (account && !account.startsWith('appsecret:')) registry?.remove(LARK_KEYCHAIN_KEY, name);
  }
}

async function cleanupWecomCredentials(tools: Tools): Promise<void> {
  const folder = tools.wecomConfigDir ?? join(tools.homeDir, '.config', 'wecom');
  for (const name of WECOM_CREDENTIAL_FILES) await tools.rmFile(join(folder, name));
  await deleteCredentialManagerTargets(tools, /encryption-key:[0-9a-f]{64}\.wecom-cli/gi);
}

async function cleanupGhCredentials(tools: Tools): Promise<void> {
  await tools.rmFile(join(process.env.APPDATA || join(tools.homeDir, 'AppData', 'Roaming'), 'GitHub CLI', 'hosts.yml'));
  await deleteCredentialManagerTargets(tools, /gh:\S+/gi);
}

async function deleteCredentialManagerTargets({ run }: Tools, pattern: RegExp): Promise<void> {
  const listing = await run('cmdkey', ['/list']);
  for (const target of new Set(listing?.match(pattern))) await run('cmdkey', [`/delete:${target}`]);
}

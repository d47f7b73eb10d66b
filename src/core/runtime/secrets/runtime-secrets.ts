import { randomBytes } from 'node:crypto';
import { type Log, formatError } from '#core/base';
import type { SecretStore } from '../contract.ts';
import { type LocalAuth, ensureLocalAuth } from './local-auth.ts';
import type { PlainSecrets } from './plain-secrets.ts';
import { setVerifiedSecret } from './verified-secret.ts';

const MODEL_PROXY = 'model-proxy';
const PROXY_KEY = 'proxyKey';

/** Secrets for authentication between the core and the agent's processes. */
export interface RuntimeSecrets {
  /** The agent's key for the local model proxy. */
  proxyKey: string;
  localAuth: LocalAuth;
  e2aToken: string;
  uploadToken: string;
  skillApiToken: string;
  desktopToken: string;
  billingToken: string;
  pluginWsToken: string;
  memoryServiceToken: string;
}

/** Throws if the secure store fails. There is deliberately no fallback to plain-text files. */
export async function initSecrets(store: SecretStore, log: Log, plain: PlainSecrets = {}): Promise<RuntimeSecrets> {
  try {
    return {
      proxyKey: await ensureProxyKey(store, plain.proxyKey),
      localAuth: await ensureLocalAuth(store, plain.localAuth),
      ...mintTokens(),
    };
  } catch (error) {
    log.error(`敏感配置安全存储初始化失败，已拒绝明文回退: ${formatError(error)}`);
    throw error;
  }
}

/**
 * Call it for each run of the core and after each user. A program that a task has left running can then use neither the
 * next run's services nor the next user's.
 */
export function mintTokens(): Omit<RuntimeSecrets, 'proxyKey' | 'localAuth'> {
  return {
    e2aToken: mintToken('e2a_'),
    uploadToken: mintToken('upk_'),
    skillApiToken: mintToken('skt_'),
    desktopToken: mintToken('dsk_'),
    billingToken: mintToken('blt_'),
    pluginWsToken: mintToken('pws_'),
    memoryServiceToken: mintToken('osq_'),
  };
}

/** Values that must be masked in logs. */
export function collectSecretValuesForLogGuard({ localAuth, ...tokens }: RuntimeSecrets): string[] {
  return [...Object.values(tokens), localAuth.ak, localAuth.sk];
}

async function ensureProxyKey(store: SecretStore, plain: string | undefined): Promise<string> {
  const stored = await store.get(MODEL_PROXY, PROXY_KEY);
  if (stored) return stored;
  const created = plain || mintToken('mpk_');
  await setVerifiedSecret(store, MODEL_PROXY, PROXY_KEY, created);
  return created;
}

function mintToken(prefix: string): string {
  return prefix + randomBytes(24).toString('hex');
}

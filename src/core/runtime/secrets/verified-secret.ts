import type { SecretStore } from '../contract.ts';

/** Fails unless the store gives back what it was given: a lost secret must not go unnoticed until the next start. */
export async function setVerifiedSecret(
  store: SecretStore,
  service: string,
  account: string,
  secret: string,
): Promise<void> {
  await store.set(service, account, secret);
  if ((await store.get(service, account)) !== secret) throw new Error(`安全存储写入校验失败: ${service}`);
}

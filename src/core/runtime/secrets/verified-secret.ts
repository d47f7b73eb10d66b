import type { SecretStore } from '../contract.ts';

/** Reads the secret back and throws on a mismatch, so that a failed write is noticed before the next start. */
export async function setVerifiedSecret(
  store: SecretStore,
  service: string,
  account: string,
  secret: string,
): Promise<void> {
  await store.set(service, account, secret);
  if ((await store.get(service, account)) !== secret) throw new Error(`安全存储写入校验失败: ${service}`);
}

import { readFile, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { createLogger, mergeSystemCAIntoDefaultTrust } from '#core/app';
import type { PushChannel } from '#shared/bridge/contract';
import { createPlatform } from '#shell';
import { type Cloud, startCloud } from '../../../dev/cloud/cloud.ts';
import { createAuthHandlers } from './bridge.ts';
import { createAccount } from './create-account.ts';
import type { ShowSignIn } from './login.ts';
import { SecureStore } from './secure-store.ts';

/** The cloud under its own authority, which this process trusts from now on. */
export async function startTrustedCloud(dir: string): Promise<Cloud> {
  const cloud = await startCloud({ dir });
  await mergeSystemCAIntoDefaultTrust({ systemCertificates: async () => [await readFile(cloud.caFile, 'utf8')] });
  return cloud;
}

export type Click = 'sign-in' | 'other-account' | 'refuse';

/** A person with a browser: clicks these buttons on each page, and closes a page for which there are none. */
export function visitor(...pages: Click[][]): ShowSignIn {
  let cookie = '';
  return async (url, callback, signal) => {
    let address = url;
    for (const choice of pages.shift() ?? []) {
      const html = await (await fetch(address, { headers: { cookie }, signal })).text();
      const account = /name="account" value="([^"]*)"/.exec(html)?.[1] ?? '';
      const body = new URLSearchParams({ account, choice });
      const answer = await fetch(address, { method: 'POST', body, headers: { cookie }, redirect: 'manual', signal });
      cookie = answer.headers.get('set-cookie')?.split(';')[0] ?? cookie;
      address = new URL(answer.headers.get('location') ?? '', address).href;
      if (address.startsWith(callback)) return address;
    }
    return null;
  };
}

/** The account area as the program puts it together, on a data directory that outlives it. */
export function openTestAccount(dataDir: string, { services }: Cloud, showSignIn: ShowSignIn = visitor()) {
  const platform = createPlatform({ dataDir });
  const log = createLogger(join(dataDir, 'logs'));
  const store = new SecureStore(platform, dataDir);
  const pushes: { channel: PushChannel; payload: unknown }[] = [];
  const account = createAccount({
    dataDir,
    platform,
    store,
    log,
    services,
    accessZone: () => 'prod',
    showSignIn,
    broadcast: (channel, payload) => pushes.push({ channel, payload }),
  });
  /** Who is in his data, as the user switch would have it. */
  const users = {
    active: null as string | null,
    enterUser: async (uid: string) => void (users.active = uid),
    leaveUser: async () => void (users.active = null),
  };
  const handlers = createAuthHandlers({
    ...account,
    log,
    users,
    loginUid: { set: async () => undefined },
    migration: { runOnce: async () => undefined },
  });
  const dispose = () => {
    account.dispose();
    log.dispose();
  };
  return { ...account, dispose, handlers, store, users, log, pushes };
}

export async function readLogs(dataDir: string): Promise<string> {
  const folder = join(dataDir, 'logs');
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  const files = entries.filter((entry) => entry.isFile());
  return (await Promise.all(files.map((file) => readFile(join(file.parentPath, file.name), 'utf8')))).join('\n');
}

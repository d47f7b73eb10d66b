/*
 * Runs the account area against a development cloud inside the test process. setUpCloud registers
 * the vitest hooks and returns a fixture, which the hooks fill in before the tests use it. Each
 * `open` builds another account on the current test's data directory, so a second call acts as a
 * restart. The hooks dispose of the opened accounts after each test, and of the cloud and the
 * folders at the end. During a sign-in, browserUser takes the place of the browser.
 */
import { mkdtemp, readFile, readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, vi } from 'vitest';
import { createLogger, directRoutes, mergeSystemCAIntoDefaultTrust } from '#core/base';
import type { PushChannel } from '#shared/bridge/contract';
import { createPlatform } from '#shell';
import { type Cloud, startCloud } from '../../../../dev/cloud/cloud.ts';
import { createAccount } from '../create-account.ts';
import { createAuthHandlers } from '../handlers.ts';
import type { ShowSignIn } from '../login.ts';
import { SecureStore } from '../secure-store.ts';

export type Click = 'sign-in' | 'other-account' | 'refuse';

/** Simulates a user in the browser: clicks the given buttons on each page, and closes a page that has none. */
export function browserUser(...pages: Click[][]): ShowSignIn {
  // Kept across calls, so a later sign-in starts with the cookie of the earlier one.
  let cookie = '';
  return async (url, callback, signal) => {
    let address = url;
    // Each call uses up one list of clicks. When none is left, the loop is skipped and the sign-in
    // counts as closed, without a request.
    for (const choice of pages.shift() ?? []) {
      const html = await (await fetch(address, { headers: { cookie }, signal })).text();
      const account = /name="account" value="([^"]*)"/.exec(html)?.[1] ?? '';
      const body = new URLSearchParams({ account, choice });
      // Redirects are not followed, because the cookie and the next address are read from this
      // response, and the callback address must be returned, not fetched.
      const response = await fetch(address, { method: 'POST', body, headers: { cookie }, redirect: 'manual', signal });
      cookie = response.headers.get('set-cookie')?.split(';')[0] ?? cookie;
      // A relative location is resolved against the current page. Without a location the address
      // stays the same, so the next click goes to the same page.
      address = new URL(response.headers.get('location') ?? '', address).href;
      if (address.startsWith(callback)) return address;
    }
    return null;
  };
}

/** Starts a development cloud for the test file. Each test gets a data directory that survives restarts. */
export function setUpCloud() {
  let root: string;
  const opened: TestAccount[] = [];
  // Kept apart from `opened`, which is emptied after each test, because the logs are disposed once
  // more at the end.
  const logs: TestAccount['log'][] = [];
  // The hooks assign `cloud` and `dataDir` later, so read them from the fixture inside a test or
  // hook. Destructuring them early would keep the placeholders.
  const fixture = {
    cloud: undefined as unknown as Cloud,
    dataDir: '',
    /** Creates the account area the same way the application does. */
    open(showSignIn = browserUser()): TestAccount {
      const account = openTestAccount(fixture.dataDir, fixture.cloud, showSignIn);
      opened.push(account);
      logs.push(account.log);
      return account;
    },
  };
  beforeAll(async () => {
    root = await mkdtemp(join(tmpdir(), 'account-'));
    fixture.cloud = await startCloud({ dir: join(root, 'cloud') });
    const authority = await readFile(fixture.cloud.caFile, 'utf8');
    await mergeSystemCAIntoDefaultTrust({ systemCertificates: async () => [authority] });
  });
  beforeEach(async () => {
    fixture.dataDir = await mkdtemp(join(root, 'data-'));
    // The cloud is shared by all tests of the file, so the request counts and the dialect are
    // reset for each one.
    fixture.cloud.control.requests = {};
    fixture.cloud.control.dialect = 'usual';
  });
  afterEach(async () => {
    // Undoes advanceClock, or the next test would start with a shifted date.
    vi.useRealTimers();
    // `splice(0)` empties the list as it hands over the accounts, so a later test doesn't dispose
    // of them again.
    for (const account of opened.splice(0)) await account.dispose();
  });
  afterAll(async () => {
    await fixture.cloud.close();
    // A request that ends late opens the log again, and Windows can't remove a folder with an open file.
    for (const log of logs) log.dispose();
    await rm(root, { recursive: true, force: true });
  });
  return fixture;
}

export type TestAccount = ReturnType<typeof openTestAccount>;

function openTestAccount(dataDir: string, { services }: Cloud, showSignIn: ShowSignIn) {
  const platform = createPlatform({ dataDir });
  const log = createLogger(join(dataDir, 'logs'));
  const store = new SecureStore(platform, dataDir);
  const refused: string[] = [];
  const pushes: { channel: PushChannel; payload: unknown }[] = [];
  const account = createAccount({
    dataDir,
    platform,
    store,
    log,
    services,
    routes: directRoutes,
    appVersion: '1.0.0',
    accessZone: () => 'prod',
    showSignIn,
    broadcast: (channel, payload) => pushes.push({ channel, payload }),
    // Each refused turn becomes one string, such as 'id code', which tests can compare directly.
    refuseTurn: ({ interactionId }, { code }) => refused.push(`${interactionId} ${code}`),
  });
  /** Stand-in for the user switch that records the active user. */
  const users = {
    active: null as string | null,
    enterUser: async (uid: string) => void (users.active = uid),
    leaveUser: async () => void (users.active = null),
  };
  const handlers = createAuthHandlers({
    ...account,
    log,
    users,
    migration: { runOnce: async () => undefined },
  });
  const dispose = async () => {
    await account.dispose();
    log.dispose();
  };
  // Asks for the credential at the model API of 'prod', the zone that `accessZone` reports above.
  const credential = () => account.locker.ensure(services.zones.prod.modelApi);
  return { ...account, credential, dispose, handlers, store, users, log, pushes, refused };
}

/** Advances `Date` for this process, including the in-process cloud. Timers are not affected. */
export function advanceClock(ms: number): void {
  // Calls add up, because Date.now() already includes earlier shifts: two calls of one hour move
  // the date by two. The faked date then stands still until the next call.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + ms });
}

/**
 * Joins every log file at any depth into one text, so that a test can check that a secret appears
 * in none of them.
 */
export async function readLogs(dataDir: string): Promise<string> {
  const folder = join(dataDir, 'logs');
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  const files = entries.filter((entry) => entry.isFile());
  return (await Promise.all(files.map((file) => readFile(join(file.parentPath, file.name), 'utf8')))).join('\n');
}

/*
 * Checks when a call refused with status 401 is repeated. The fake account starts with the
 * credential "old", which the fake service refuses, and changes its state only when it is
 * invalidated.
 */
import { expect, test, vi } from 'vitest';
import { HttpStatusError } from '#core/base';
import { callWithMarketAuth } from './market-auth.ts';

/**
 * By default, invalidating issues "new" for the same user. The options suppress the new credential
 * or change the user at that moment.
 */
function withdrawnAccount({ isRenewed = true, nextUid = 'u1' } = {}) {
  let [credential, uid] = ['old', 'u1'];
  return {
    ensure: async () => credential,
    async invalidate() {
      if (isRenewed) credential = 'new';
      uid = nextUid;
    },
    getUid: () => uid,
    getDeviceId: async () => 'd1',
  };
}

const URL = 'https://market.test/query';
const refused = new HttpStatusError('拒绝', 401);
const service = () =>
  vi.fn(async ({ credential }: { credential: string }) => {
    if (credential === 'old') throw refused;
    return 'ok';
  });

test('a call is repeated with a new credential if the cloud has withdrawn the old one', async () => {
  expect(await callWithMarketAuth(withdrawnAccount(), URL, service())).toBe('ok');
});

test.each([
  ['no new credential is issued', { isRenewed: false }],
  ['another user has signed in', { nextUid: 'u2' }],
])('a refused call is not repeated if %s', async (_case, account) => {
  const call = service();
  // The caller receives the original refusal itself, not an error from the renewal.
  await expect(callWithMarketAuth(withdrawnAccount(account), URL, call)).rejects.toBe(refused);
  expect(call).toHaveBeenCalledOnce();
});

import { expect, test } from 'vitest';
import { type GrantStore, takeFormerGrant } from './stored-grant.ts';

function storeWith(secret: string | null) {
  const store = {
    secret,
    get: async () => store.secret,
    set: async (_service: string, _account: string, value: string) => void (store.secret = value),
    remove: async () => void (store.secret = null),
  };
  return store satisfies GrantStore;
}

test("the computer's former grant goes to the user whom it names", async () => {
  const grant = JSON.stringify({ accessToken: 'a', userId: 'u1' });
  const [former, first, second] = [storeWith(grant), storeWith(null), storeWith(null)];
  await takeFormerGrant(former, second, 'u2');
  await takeFormerGrant(former, first, 'u1');
  expect([former.secret, first.secret, second.secret]).toEqual([null, grant, null]);
});

import { text } from 'node:stream/consumers';
import { fieldsOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import { type Face, GITHUB_TOKEN_PREFIX, VENDOR_KEY } from '../tool-files.ts';
import { LARK } from './lark.ts';
import { type Commands, fail, isAllowed, logout, print, type Run, signIn } from './run.ts';
import { SDK } from './sdk.ts';

/** These vendors' tools open the browser themselves, so their stand-ins don't wait for a page. */
const signInAtOnce = (run: Run) => signIn(run, run.files.state.consent !== 'deny');

const waitForSignIn = async (run: Run) =>
  signIn(run, await isAllowed(run)) ? print('Signed in') : fail('access_denied');

const COMMON: Commands = {
  status: ({ files }) =>
    files.state.signedIn ? print({ authenticated: true, user: { name: '林晓' } }) : print({ authenticated: false }, 1),
  hello: ({ files }) => (files.state.signedIn ? print('你好，林晓') : fail('not signed in')),
  logout,
  'auth logout': logout,
  __devu_logout: logout,
};

const BRIDGE: Commands = {
  /** Checks the key if it is given one, and otherwise asks in the browser. */
  async __devu_login(run) {
    const { key } = fieldsOf(parseJson(await text(process.stdin)));
    if (key !== undefined) return signIn(run, key === VENDOR_KEY) ? 0 : print({ errorCode: 'AUTH_REQUIRED' }, 1);
    console.error(`DEVU_AUTH_URL ${run.consentPage}`);
    return signIn(run, await isAllowed(run)) ? 0 : print({ errorCode: 'AUTH_CANCELLED' }, 1);
  },
};

const OWN: Record<Face, Commands> = {
  dingtalk: {
    'auth login -f json --yes': (run) =>
      print(signInAtOnce(run) ? { success: true } : { success: false, hint: '用户取消了授权', reason: 'cancelled' }),
    'auth status -f json': ({ files }) =>
      print(
        files.state.signedIn
          ? { authenticated: true, user_name: '林晓', corp_name: '示例公司' }
          : { authenticated: false },
      ),
  },
  lark: LARK,
  wecom: {
    'auth init --noninteractive': (run) => (signInAtOnce(run) ? print('绑定成功') : fail('扫码已取消')),
    'auth show --status': ({ files }) => print(files.state.signedIn ? 'authorized' : 'unauthorized'),
    'auth show': ({ files }) => (files.state.signedIn ? print('Bot ID: demo-bot') : fail('unauthorized')),
  },
  github: {
    async 'auth login --with-token'(run) {
      const input = await text(process.stdin);
      return signIn(run, input.startsWith(GITHUB_TOKEN_PREFIX) && input.endsWith('\n'))
        ? 0
        : fail('error validating token: HTTP 401');
    },
    'auth status': ({ files }) =>
      files.state.signedIn
        ? print('github.com\n  ✓ Logged in to github.com account linxiao')
        : fail('You are not logged into any GitHub hosts.'),
  },
  cli: {
    login(run) {
      print(`Open ${run.consentPage} to sign in.`);
      return waitForSignIn(run);
    },
  },
  'two-step': {
    'login --init': ({ consentPage }) => print(`Open ${consentPage} to sign in.`),
    'login --poll': waitForSignIn,
  },
  'api-key': {
    __devu_init: async (run) => (signIn(run, (await text(process.stdin)) === VENDOR_KEY) ? 0 : fail('invalid key')),
  },
  bridge: BRIDGE,
  remote: BRIDGE,
  sdk: SDK,
};

export function runFace(face: Face, run: Run): number | Promise<number> {
  const line = `${run.args.join(' ')} `;
  const command = [...Object.entries(OWN[face]), ...Object.entries(COMMON)].find(([words]) =>
    line.startsWith(`${words} `),
  );
  return command ? command[1](run) : fail(`unknown command: ${line}`);
}

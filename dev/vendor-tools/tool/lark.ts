import { type Commands, fail, isAllowed, print, signIn } from './run.ts';

export const LARK: Commands = {
  'whoami --as user'({ files }) {
    const { configured, signedIn = false } = files.state;
    if (!configured) return fail({ error: { type: 'config', subtype: 'not_configured', message: 'not configured' } });
    const identity = {
      appId: 'cli_demo',
      identity: 'user',
      available: signedIn,
      onBehalfOf: signedIn ? { userName: '林晓' } : undefined,
    };
    return print(JSON.stringify(identity, null, 2));
  },
  async 'config init --new --brand feishu'(run) {
    console.error(`打开以下链接创建应用：\n  ${run.consentPage}&step=app\n等待完成…`);
    if (!(await isAllowed(run))) return fail('access_denied');
    run.files.update({ configured: true });
    return print({ appId: 'cli_demo' });
  },
  async 'auth login --recommend --json'(run) {
    print({ event: 'device_authorization', verification_uri_complete: `${run.consentPage}&step=user` });
    if (signIn(run, await isAllowed(run))) return print({ event: 'authorization_complete' });
    return print({ event: 'authorization_failed', error: 'access_denied' }, 1);
  },
};

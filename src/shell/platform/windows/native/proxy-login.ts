import { promisify } from 'node:util';
import type { ProxyAccount, StartProxyLogin } from '../../proxy-login.ts';
import { loadKoffi, windowsLibrary } from './library.ts';

interface Handle {
  lower?: bigint;
  upper?: bigint;
}

const secur32 = windowsLibrary(
  'secur32.dll',
  {
    AcquireCredentialsHandleW:
      'int32_t (str16 principal, str16 method, uint32_t use, void *logon, const LoginAccount *account, ' +
      'void *keyFunction, void *keyArgument, _Out_ LoginHandle *credentials, _Out_ int64_t *expiry)',
    InitializeSecurityContextW:
      'int32_t (const LoginHandle *credentials, const LoginHandle *context, str16 target, uint32_t flags, ' +
      'uint32_t reserved, uint32_t representation, const LoginTokens *input, uint32_t reservedToo, ' +
      '_Out_ LoginHandle *next, const LoginTokens *output, _Out_ uint32_t *attributes, _Out_ int64_t *expiry)',
    DeleteSecurityContext: 'int32_t (const LoginHandle *context)',
    FreeCredentialsHandle: 'int32_t (const LoginHandle *credentials)',
  },
  {
    LoginHandle: { lower: 'uintptr_t', upper: 'uintptr_t' },
    LoginTokens: { version: 'uint32_t', count: 'uint32_t', tokens: 'void *' },
    LoginAccount: {
      username: 'str16',
      usernameLength: 'uint32_t',
      domain: 'str16',
      domainLength: 'uint32_t',
      password: 'str16',
      passwordLength: 'uint32_t',
      flags: 'uint32_t',
    },
  },
);

const OUTBOUND = 2;
const CONNECTION = 0x800;
const NATIVE = 0x10;
const TOKEN = 2;
const UNICODE = 2;
/** More than any token takes. */
const MAX_TOKEN_BYTES = 65_536;

export const startProxyLogin: StartProxyLogin = (method, proxyHost, account) => {
  let credentials: Handle | undefined;
  let context: Handle | undefined;
  return {
    async next(challenge) {
      credentials ??= acquireCredentials(method, account);
      const next: Handle = {};
      const records = [Buffer.alloc(MAX_TOKEN_BYTES), challenge ?? Buffer.alloc(0)].map(tokenRecord);
      const [output, input] = records.map(({ tokens }) => tokens);
      // Windows may have to ask a server of the company.
      const initialize = promisify(secur32.InitializeSecurityContextW.async);
      const target = `HTTP/${proxyHost}`;
      const tokens = [challenge ? input : null, 0, next, output, [null], [null]];
      check(await initialize(credentials, context ?? null, target, CONNECTION, 0, NATIVE, ...tokens));
      context = next;
      const { bytes, record } = records[0]!;
      return bytes.subarray(0, record.readUInt32LE());
    },
    end() {
      if (context) secur32.DeleteSecurityContext(context);
      if (credentials) secur32.FreeCredentialsHandle(credentials);
    },
  };
};

function acquireCredentials(method: string, account?: ProxyAccount): Handle {
  const credentials: Handle = {};
  const identity = account ? accountRecord(account) : null;
  const acquire = secur32.AcquireCredentialsHandleW;
  check(acquire(null, method, OUTBOUND, null, identity, null, null, credentials, [null]) as number);
  return credentials;
}

/** Windows writes the token into `bytes`, and its length into `record`. Keep both until the call is over. */
function tokenRecord(bytes: Buffer) {
  const record = Buffer.alloc(16);
  record.writeUInt32LE(bytes.length);
  record.writeUInt32LE(TOKEN, 4);
  record.writeBigUInt64LE(loadKoffi().address(bytes), 8);
  return { bytes, record, tokens: { version: 0, count: 1, tokens: record } };
}

/** "DOMAIN\name" is a domain and a name. */
function accountRecord({ username, password }: ProxyAccount) {
  const [name = '', domain = ''] = username.split('\\').toReversed();
  return {
    username: name,
    usernameLength: name.length,
    domain,
    domainLength: domain.length,
    password,
    passwordLength: password.length,
    flags: UNICODE,
  };
}

/** A positive status means that the proxy's next challenge is expected. */
function check(status: number): void {
  if (status < 0) throw new Error(`Windows refused the proxy login (0x${(status >>> 0).toString(16)})`);
}

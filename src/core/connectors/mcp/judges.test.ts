// Runs the client against programs of the protocol's authors.
import { execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { type AddressInfo, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { promisify } from 'node:util';
import { build } from 'esbuild';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { ConnectorMcpDriver } from './driver.ts';
import { localOptions } from './testing/local-servers.ts';

/**
 * An ES module has no `require` of its own; here it only resolves the paths of the two programs.
 */
const require = createRequire(import.meta.url);

/** Both programs would listen on all interfaces, and the suite imports a function that Node 20 lacks but doesn't use it. */
const PRELOAD = String.raw`
import { register } from 'node:module';
import { Server } from 'node:net';
Server.prototype.listen = function (port, ...rest) {
  // With a host name, listening would start asynchronously, and the suite reads the port at once.
  this._listen2('127.0.0.1', Number(port), 4, 511);
  for (const callback of rest) if (typeof callback === 'function') this.once('listening', callback);
  return this;
};
register('data:text/javascript,' + encodeURIComponent(
  "export async function load(url, context, next) { const loaded = await next(url, context);" +
  "return url.includes('/conformance/dist/') ? { ...loaded, source: String(loaded.source).replace(/globSync as \\w+,/, '') } : loaded; }"
));
`;

let dir: string;
/**
 * Node flags that load the preload ahead of a program's own code, so `listen` is already replaced
 * when a server starts.
 */
let preload: string[];

beforeAll(async () => {
  dir = await mkdtemp(join(tmpdir(), 'mcp-judges-'));
  await writeFile(join(dir, 'preload.mjs'), PRELOAD);
  // `--import` takes a URL, and a plain Windows path such as "C:\\x" would be read as one with the
  // scheme "c:".
  preload = ['--import', pathToFileURL(join(dir, 'preload.mjs')).href];
  const entryPoints = [join(import.meta.dirname, 'testing/judged-client/main.ts')];
  // Bundled into one plain JavaScript file, so the suite can start it with `node` alone.
  await build({ entryPoints, outfile: join(dir, 'client.mjs'), bundle: true, platform: 'node', format: 'esm' });
});
afterAll(() => rm(dir, { recursive: true, force: true }));

/**
 * Gets ports from the system by listening on port 0. All servers are open at the same time, so no
 * number comes up twice, and they are closed before the ports are returned.
 */
async function freePorts(count: number): Promise<string[]> {
  const servers = Array.from({ length: count }, () => createServer().listen(0, '127.0.0.1'));
  await Promise.all(servers.map((server) => once(server, 'listening')));
  const ports = servers.map((server) => String((server.address() as AddressInfo).port));
  await Promise.all(servers.map((server) => once(server.close(), 'close')));
  return ports;
}

test("the SDK's example server authorizes the client and runs a tool", async () => {
  const [MCP_PORT, MCP_AUTH_PORT] = await freePorts(2);
  const script = require.resolve('@modelcontextprotocol/sdk/examples/server/simpleStreamableHttp.js');
  const env = { ...process.env, MCP_PORT, MCP_AUTH_PORT };
  // With the output ignored, no unread pipe can fill up and block the server.
  const server = spawn(process.execPath, [...preload, script, '--oauth', '--oauth-strict'], { env, stdio: 'ignore' });
  // Registered right after the start, so that the process also ends when an expectation below
  // fails.
  onTestFinished(() => void server.kill('SIGKILL'));
  const driver = new ConnectorMcpDriver(localOptions(`http://localhost:${MCP_PORT}/mcp`));
  // Turns the rejection into a value that `poll` can compare. While the server is still starting,
  // the code is a different one; AUTH_REQUIRED shows that it is up and refuses a client without a
  // token.
  const refusal = () => driver.connect().catch((error: unknown) => error);
  await expect.poll(refusal, { timeout: 40_000 }).toMatchObject({ code: 'AUTH_REQUIRED' });

  await driver.connect({ interactive: true });
  expect(await driver.callTool('greet', { name: '林晓' })).toEqual({
    content: [{ type: 'text', text: 'Hello, 林晓!' }],
  });
  // The number breaks the tool's schema, and `callTool` checks arguments before it sends anything,
  // so this error comes from the client.
  await expect(driver.callTool('greet', { name: 1 })).rejects.toMatchObject({ code: 'INVALID_TOOL_ARGUMENTS' });
  await driver.disconnect();
});

// The suite's other scenarios need what the client doesn't do: accept the server's origin as its resource
// ("auth/metadata-var2"), take scopes from the server, other grants and client logins, resume streams, and elicit.
test.each([
  'initialize',
  'tools_call',
  'auth/metadata-default',
  'auth/metadata-var1',
  'auth/metadata-var3',
  'auth/scope-omitted-when-undefined',
  'auth/token-endpoint-auth-basic',
  'auth/token-endpoint-auth-none',
  'auth/pre-registration',
  'auth/resource-mismatch',
  'auth/offline-access-scope',
  'auth/offline-access-not-supported',
])('the conformance scenario %s passes', async (scenario) => {
  const suite = require.resolve('@modelcontextprotocol/conformance/dist/index.js');
  // The suite starts the client by this relative command, so `cwd` has to be the directory with
  // the bundle.
  const args = [...preload, suite, 'client', '--command', 'node client.mjs', '--scenario', scenario];
  // `execFile` rejects on a non-zero exit code, which fails the test before the output is looked
  // at.
  const { stdout, stderr } = await promisify(execFile)(process.execPath, args, { cwd: dir });
  expect(stdout + stderr).toContain('OVERALL: PASSED');
});

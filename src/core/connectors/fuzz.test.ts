import { sign } from 'node:crypto';
import { unzipSync } from 'fflate';
import { expect, test } from 'vitest';
import { fuzz, withCode } from '#shared/testing/fuzz';
import { mutatedBytes, mutatedJson, mutatedText } from '#shared/testing/mutate';
import { ConnectorMcpError } from './collaborators.ts';
import { readBody } from './mcp/body.ts';
import { checkArguments, checkToolResult, readToolPages } from './mcp/tools.ts';
import { parsePackageConfigV2 } from './package/config.ts';
import { parsePackageManifestV2 } from './package/manifest.ts';
import { RELEASE_FILE, SIGNATURE_FILE, verifyPackageReleaseV2 } from './package/release.ts';
import { KEY, release } from './testing/fixture.ts';

const files = unzipSync(
  release({
    id: 'notes',
    kind: 'mcp',
    display: { name: '笔记', description: '记', examples: ['例'] },
    auth: { mode: 'token', fields: [{ name: 'token', label: '令牌' }], guide: { url: 'https://a.com' } },
    config: {},
    skills: { use: '用' },
  }),
);
const jsonOf = (name: string) => JSON.parse(Buffer.from(files[name]!).toString()) as object;
const manifest = jsonOf('connector.json');
const trust = { trustKeys: [KEY.trusted] };
const byPackage = { refuses: withCode(/^CONNECTOR_/) };
const byServer = { refuses: (error: unknown) => error instanceof ConnectorMcpError };

fuzz(
  'connector manifests and configurations',
  mutatedJson<{ manifest: object; config: object }>(
    { manifest, config: { url: 'https://a.com/mcp', authentication: { kind: 'oauth2', scopes: ['a'] } } },
    {
      manifest: { ...manifest, kind: 'cli' },
      config: { runtime: { kind: 'node', entry: 'a.js', args: ['-a'] }, lifecycle: { login: ['in'] } },
    },
  ),
  (pack) => parsePackageConfigV2(pack.config, parsePackageManifestV2(pack.manifest, 'notes')),
  byPackage,
);

fuzz(
  'connector releases with a valid signature',
  mutatedText(JSON.stringify(jsonOf(RELEASE_FILE))),
  (text) => verifyPackageReleaseV2(Buffer.from(text), sign(null, Buffer.from(text), KEY.privateKey), 'notes', trust),
  byPackage,
);

fuzz(
  'connector releases with their old signature',
  mutatedBytes(files[RELEASE_FILE]!),
  (bytes) => verifyPackageReleaseV2(Buffer.from(bytes), Buffer.from(files[SIGNATURE_FILE]!), 'notes', trust),
  byPackage,
);

const properties = {
  a: { type: 'string', pattern: '^a+$', minLength: 1, enum: ['a'] },
  b: { type: 'array', items: { anyOf: [{ type: 'integer', multipleOf: 2 }, { const: null }] }, uniqueItems: true },
};
const tool = { name: 'add', description: '加', inputSchema: { type: 'object', properties, required: ['a'] } };

fuzz(
  'MCP tool lists and results',
  mutatedJson({ tools: [tool], content: [{ type: 'text', text: '好' }], isError: false }),
  async (result) => {
    checkToolResult(result);
    const tools = await readToolPages(async () => result);
    for (const listed of tools.values()) checkArguments(listed, { a: 'a', b: [2, null] });
  },
  byServer,
);

fuzz(
  'MCP event streams',
  mutatedText(': hello\n\nevent: message\r\ndata: {"id":1,\ndata: "result":{"content":[]}}\n\n'),
  (text) =>
    readBody(new Response(text, { headers: { 'content-type': 'text/event-stream' } }), {
      signal: new AbortController().signal,
      maxBytes: 50_000,
      id: 1,
    }),
  byServer,
);

test.each([['{"id":'], ['"\xff"']])('the release %j is refused as damaged', (text) => {
  expect(() => verifyPackageReleaseV2(Buffer.from(text, 'latin1'), Buffer.alloc(64), 'notes', trust)).toThrow('已损坏');
});

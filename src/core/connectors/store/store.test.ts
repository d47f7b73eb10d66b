/*
 * Exercises the store with packages that are really built and signed, in temporary folders on the
 * real disk. The cases go from refused packages and changed files through release order,
 * collection and lock takeover to version rules, the download and the development overlays. Most
 * expect an exact outcome or part of an error message, so rewording a message in the store breaks
 * them. The network is replaced by a list of prepared responses.
 */
import { existsSync, mkdirSync, readdirSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { packConnector } from '../../../../dev/connectors/pack.ts';
import { TEXT_TOOLS } from '../../../../dev/connectors/samples.ts';
import { createSigningKey } from '../../../../dev/connectors/signing-key.ts';
import { readPreparedPackageV2 } from '../package/read.ts';
import { packageV2Path, sha256 } from '../package/values.ts';
import { comparePackageV2Versions, packageV2HostCompatible, semver } from '../package/versions.ts';
import { KEY, release, temporaryFolder } from '../testing/fixture.ts';
import { connectorDevPackageDownloader, connectorDevTrustKeys } from './dev-overlays.ts';
import { CONNECTOR_PACK_MAX_BYTES, downloadConnectorPack } from './download.ts';
import { locked } from './lock.ts';
import { preparePackageV2 } from './prepare.ts';
import { collectConnectorVersions } from './retention.ts';

const { id } = TEXT_TOOLS;
const PROGRAM = String(TEXT_TOOLS.files!['tool.cjs']);
const UNKNOWN_KEY = '连接器发布密钥未知、已撤销或超出授权范围';
const verification = { trustKeys: [KEY.trusted] };
/**
 * Trusts the test key unless a case passes its own list. An empty list counts as passed and trusts
 * nobody.
 */
const prepare = (root: string, pack: Buffer, trustKeys: object[] = [KEY.trusted]) =>
  preparePackageV2(pack, root, id, { trustKeys });

describe('a package is refused and leaves nothing behind', () => {
  const tampered = (files: Record<string, string>) => release(TEXT_TOOLS, 1, { tampered: files });
  const withFile = (path: string) => release({ ...TEXT_TOOLS, files: { ...TEXT_TOOLS.files, [path]: 'x' } });
  const signedPath = (path: string) =>
    release(TEXT_TOOLS, 1, { release: { files: [{ path, size: 0, sha256: '0'.repeat(64) }] } });
  // Signs with a new key but presents the trusted entry of KEY, so the key is found and the
  // signature itself must fail.
  const impostor = { ...createSigningKey(), trusted: KEY.trusted };

  // A row is title, package, expected message and, optionally, the trusted keys. The first row
  // keeps the length of the program, so it gets past the size check and must fail on the digest,
  // while the second is one byte too long.
  test.each<[string, Buffer, string, object[]?]>([
    ['with one changed byte', tampered({ 'tool.cjs': `${PROGRAM.slice(0, -1)}#` }), '连接器安装文件完整性校验失败'],
    ['with a file longer than signed', tampered({ 'tool.cjs': `${PROGRAM}#` }), '连接器包实际解压大小超过声明或上限'],
    ['signed by a foreign key under our id', packConnector(TEXT_TOOLS, impostor), '连接器包签名校验失败'],
    ['signed by an unknown key', release(TEXT_TOOLS), UNKNOWN_KEY, []],
    ['signed by a revoked key', release(TEXT_TOOLS), UNKNOWN_KEY, [{ ...KEY.trusted, revoked: true }]],
    ['signed by an ambiguous key', release(TEXT_TOOLS), UNKNOWN_KEY, [KEY.trusted, KEY.trusted]],
    ["outside its key's range", release(TEXT_TOOLS), UNKNOWN_KEY, [{ ...KEY.trusted, idPatterns: [`${id}-*`] }]],
    ['with an entry out of the folder', tampered({ '../../../escaped': 'x' }), '非法路径'],
    ['with a signed path out of the folder', signedPath('../escaped'), '连接器包路径无效'],
    ['without a signed file', signedPath('absent'), '连接器包缺少签名或载荷文件'],
    ['of another connector', release({ ...TEXT_TOOLS, id: 'other' }), '连接器发布身份无效'],
    ['with an undeclared skill', withFile('skills/other/SKILL.md'), '连接器包包含未声明的 Skill'],
    ['with paths that differ only in case', withFile('TOOL.cjs'), '连接器签名文件条目无效'],
    ['for another host', release({ ...TEXT_TOOLS, manifest: { hostApi: '>=3.0.0' } }), '不兼容'],
  ])('%s', async (_title, pack, message, trustKeys) => {
    const dir = temporaryFolder();
    // The store is a subfolder so that an escape would show: "../../../escaped" from
    // packages/<id>/staging lands directly in `dir`, which is searched below.
    await expect(prepare(join(dir, 'packages'), pack, trustKeys)).rejects.toThrow(message);
    // Empty folders may remain, but no file may: neither a lock, nor staged content, nor a trust
    // state.
    expect(readdirSync(dir, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile())).toEqual([]);
  });
});

test('a change in any of many files is found, also at the end of a chunk', async () => {
  // An empty file, one byte, 512 KiB, one byte over 1 MiB, and 30 files of 9 bytes make 34 extra
  // files.
  const sizes = [0, 1, 512 * 1024, 1024 * 1024 + 1, ...Array.from({ length: 30 }, () => 9)];
  const files = Object.fromEntries(sizes.map((size, index) => [`lib/${index}/file`, 'a'.repeat(size)]));
  const pack = release({ ...TEXT_TOOLS, files: { ...TEXT_TOOLS.files, ...files } });
  const { directory } = await prepare(temporaryFolder(), pack);
  for (const index of [0, 1, 2, 3, sizes.length - 1]) {
    const path = `lib/${index}/file`;
    const signed = files[path]!;
    // One byte more, a different last byte, and one byte less. For the files of 0 and 1 bytes the
    // shortened text is empty, so "b" stands in; for the empty file it would otherwise be no
    // change at all.
    for (const changed of [`${signed}a`, `${signed.slice(0, -1)}b`, signed.slice(1) || 'b']) {
      writeFileSync(join(directory, path), changed);
      await expect(readPreparedPackageV2(directory, id, verification)).rejects.toThrow('完整性校验失败');
    }
    // Restored so that the next failure comes from the next file, and so that the final read can
    // succeed.
    writeFileSync(join(directory, path), signed);
  }
  await readPreparedPackageV2(directory, id, verification);
});

test('releases only move forward, and a damaged trust state is not reset', async () => {
  const root = temporaryFolder();
  const { directory } = await prepare(root, release(TEXT_TOOLS, 2));
  const changed = { ...TEXT_TOOLS, skills: { usage: 'changed' } };
  // The same sequence with the same digest is a repeat, not a conflict, and gives the folder that
  // is already there.
  expect(await prepare(root, release(TEXT_TOOLS, 2))).toMatchObject({ directory });
  await expect(prepare(root, release(TEXT_TOOLS, 1))).rejects.toThrow('连接器发布序号回退或冲突');
  // Same sequence 2, other content: the step is 0 but the digests differ.
  await expect(prepare(root, release(changed, 2))).rejects.toThrow('连接器发布序号回退或冲突');
  // The sequence rises to 3 while the version falls from 2.0.0 to 1.0.0, so it is the version
  // check that refuses.
  await expect(prepare(root, release(TEXT_TOOLS, 1, { releaseSequence: 3 }))).rejects.toThrow('连接器版本降级被阻止');
  // Sequence 3 and version 2.0.0 pass both order checks. The digest recorded for 2.0.0 is what
  // refuses the new content.
  await expect(prepare(root, release(changed, 2, { releaseSequence: 3 }))).rejects.toThrow('连接器版本不可变');
  // A state that can't be read must not count as a first install, or older releases would be
  // accepted again.
  writeFileSync(join(root, id, 'trust.json'), '{}');
  await expect(prepare(root, release(TEXT_TOOLS, 3))).rejects.toThrow('连接器发布信任状态损坏');
});

test('only old versions that verify and are not kept are collected', async () => {
  const packagesRoot = temporaryFolder();
  const folders: string[] = [];
  // Prepared one after another, because the trust state accepts them only in rising order.
  for (const n of [1, 2, 3, 4]) folders.push((await prepare(packagesRoot, release(TEXT_TOOLS, n))).directory);
  // The third folder no longer verifies, so it must stay although it is old.
  writeFileSync(join(folders[2]!, 'cli.json'), '{}');
  for (const [index, hours] of [25, 25, 25, 23].entries()) {
    utimesSync(folders[index]!, new Date(), new Date(Date.now() - hours * 3_600_000));
  }
  // Only the first folder goes: the second is kept by the caller, the third is changed and the
  // fourth is just 23 hours old.
  expect(await collectConnectorVersions({ packagesRoot, id, keep: [folders[1]!], verification })).toBe(1);
  expect(folders.map(existsSync)).toEqual([false, true, true, true]);
});

// The parent process is alive while the test runs, and 2 ** 30 lies far above the process ids in
// normal use. JSON drops an undefined pid, so the last lock names no holder and can't be shown to
// be stale.
test.each([
  ['an earlier process with our id', process.pid, true],
  ['a process that is gone', 2 ** 30, true],
  ['a live process', process.ppid, false],
  ['nobody known', undefined, false],
])('the lock of %s is taken over: %s %s', async (_holder, pid, isTaken) => {
  const root = temporaryFolder();
  writeFileSync(join(root, '.package-v2.lock'), JSON.stringify({ pid }));
  const outcome = await locked(root, async () => 'ran').catch((error: Error) => error.message);
  expect(outcome).toBe(isTaken ? 'ran' : '连接器版本仓库正在由其他进程修改，请稍后重试');
  // A takeover ends with the lock released, a refusal leaves the other holder's lock alone, and
  // neither leaves a temporary file.
  expect(readdirSync(root)).toEqual(isTaken ? [] : ['.package-v2.lock']);
});

test('versions, ranges and paths', () => {
  // Numeric parts compare as numbers, so beta.2 comes before beta.11, and they rank below words,
  // so alpha.1 comes before alpha.beta.
  const ascending = ['alpha', 'alpha.1', 'alpha.beta', 'beta', 'beta.2', 'beta.11', 'rc.1'].map(
    (pre) => `1.0.0-${pre}`,
  );
  ascending.push('1.0.0+a', '1.9.0', '1.10.0');
  expect(ascending.toReversed().toSorted(comparePackageV2Versions)).toEqual(ascending);
  for (const version of ['01.0.0', '1.0.0-01', '1.0']) expect(() => semver(version)).toThrow();
  const hosts = ['1.1.9', '1.2.0', '2.0.0-rc.1', '2.0.0'];
  // 2.0.0-rc.1 ranks below 2.0.0, so the upper bound lets it in.
  expect(hosts.filter((host) => packageV2HostCompatible('>=1.2.0 <2.0.0', host))).toEqual(['1.2.0', '2.0.0-rc.1']);
  expect(hosts.filter((host) => packageV2HostCompatible('1.2.0', host))).toEqual(['1.2.0']);
  // Besides absolute and unnormalized paths, these are names that Windows reserves or alters, such
  // as CON and a trailing dot, and an accent written as a separate character.
  for (const path of ['/a', 'a//b', './a', 'a\\b', 'a/CON.txt', 'lpt1', 'a.', 'a /b', 'c:a', 'e\u0301']) {
    expect(() => packageV2Path(path), path).toThrow('连接器包路径无效');
  }
});

describe('the download', () => {
  const redirects = (count: number, location = 'next') =>
    Array.from({ length: count }, () => new Response(null, { status: 302, headers: { location } }));
  // A chunk is 16 MiB. Eight of them reach exactly 128 MiB, which is allowed, and the ninth makes
  // the endless body fail.
  const chunk = new Uint8Array(CONNECTOR_PACK_MAX_BYTES / 8);
  const endless = new ReadableStream({ pull: (controller) => controller.enqueue(chunk) });

  test.each<[Response[], string]>([
    [[...redirects(5), new Response('pack')], 'pack'],
    [[...redirects(6), new Response('pack')], '连接器包下载重定向超过上限'],
    [redirects(1, 'http://packs.example/a'), '连接器包及重定向地址必须为 HTTPS'],
    [[new Response(null, { status: 302 })], '连接器包下载重定向缺少地址'],
    [[new Response(null, { status: 204 })], '连接器包下载失败 HTTP 204'],
    [[new Response(endless)], '连接器包超过大小上限'],
  ])('case %#', async (responses, outcome) => {
    // The fetcher ignores the address and hands out the next response, so the order of the row is
    // the order of the requests.
    const download = downloadConnectorPack('https://packs.example/a', async () => responses.shift()!);
    expect(await download.then(String, (error: Error) => error.message)).toBe(outcome);
  });
});

test('the development overlays admit only pilot keys and unchanged local packages', async () => {
  const dir = temporaryFolder();
  // The comma expression writes the file and then yields its path.
  const write = (name: string, value: unknown) => (
    writeFileSync(join(dir, name), JSON.stringify(value)),
    join(dir, name)
  );
  mkdirSync(join(dir, 'connector-host'));
  write('connector-host/trusted-keys.json', []);
  const pilot = { ...KEY.trusted, keyId: 'pelvo-pilot-1', publisher: 'pelvo-devu', idPatterns: ['pilot-cli'] };
  expect(connectorDevTrustKeys(dir, false, write('key.json', [pilot]))).toEqual([pilot]);
  expect(connectorDevTrustKeys(dir, true, join(dir, 'key.json'))).toBeUndefined();
  expect(() => connectorDevTrustKeys(dir, false, write('key.json', [{ ...pilot, idPatterns: ['*'] }]))).toThrow(
    '范围无效',
  );

  // The file holds the single character 1, which is what the digest below covers. The downloader
  // compares bytes and doesn't open the zip.
  write('a.zip', 1);
  const list = write('list.json', {
    schemaVersion: 1,
    packages: [{ id, zipPath: 'a.zip', sha256: sha256(Buffer.from('1')) }],
  });
  const downloader = connectorDevPackageDownloader(false, list, async () => Buffer.from('remote'))!;
  const download = (wanted: string) => downloader('', new AbortController().signal, wanted).then(String);
  expect([await download(id), await download('other')]).toEqual(['1', 'remote']);
  // Still one byte long, so the size check passes and the digest has to catch the change.
  write('a.zip', 2);
  await expect(download(id)).rejects.toThrow('连接器本地联调包摘要不匹配');
});

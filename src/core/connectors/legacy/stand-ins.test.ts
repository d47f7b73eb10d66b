import { execFileSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, describe, expect, test, vi } from 'vitest';
import { addConnectorRows } from '#shared/connectors/catalog';
import { devSiteUrl } from '#shared/connectors/dev-sites';
import { sharedCloud } from '../../../../dev/cloud/testing/shared-cloud.ts';
import { sdkArchive } from '../../../../dev/vendor-tools/publish.ts';
import { setUpVendorTools } from '../../../../dev/vendor-tools/rows.ts';
import { bundleVendorTool } from '../../../../dev/vendor-tools/testing.ts';
import { FACES, GITHUB_TOKEN_PREFIX, VENDOR_KEY } from '../../../../dev/vendor-tools/tool-files.ts';
import type { ConnectorServiceOptions } from './context.ts';
import { CLT_TARGET_DIR } from './sdk-home.ts';
import { createTestService, namesIn, put } from './testing/service.ts';

const cloud = sharedCloud();
let bundle: string;
beforeAll(async () => {
  bundle = await bundleVendorTool();
  vi.stubEnv('npm_config_noproxy', '127.0.0.1,localhost');
});

/** The user makes `choice` on every page that opens. */
async function setUp(choice = 'allow', options: Partial<ConnectorServiceOptions> = {}) {
  const { vendors, sites } = cloud();
  const reset = { signedIn: false, configured: false, fault: undefined, consent: undefined, decision: undefined };
  for (const face of FACES) vendors.tool(face).update(reset);
  const resourcesDir = join(vendors.root, 'resources');
  const { rows, npmRegistries, github } = await setUpVendorTools(cloud(), bundle, resourcesDir);
  addConnectorRows(rows);
  const opened: string[] = [];
  const urlOpener = (url: string) => {
    opened.push(url);
    void fetch(devSiteUrl(url, sites), { method: 'POST', body: new URLSearchParams({ choice }) });
  };
  const world = createTestService({ resourcesDir, npmRegistries, github, urlOpener, ...options });
  return { ...world, opened, vendors, specOf: (id: string) => rows.find(({ spec }) => spec.id === id)!.spec };
}

describe.runIf(process.platform === 'linux')('with the stand-ins of the vendors', () => {
  test.each([
    { id: 'dingtalk', how: 'an archive in a package', who: { userName: '林晓', corpName: '示例公司' }, pages: 0 },
    { id: 'feishu', how: "a package's download script", who: { userName: '林晓' }, pages: 2 },
    { id: 'wecom', how: 'a platform package', who: { userName: 'Bot demo-bot' }, pages: 0 },
    { id: 'demo-docs', how: 'a direct download', who: { userName: '林晓' }, pages: 1 },
    { id: 'github', how: 'the resources', who: {}, pages: 1, command: 'gh' },
    { id: 'demo-meeting', how: 'a Node package', who: {}, pages: 1 },
    { id: 'qcc', how: 'a Node package', who: {}, pages: 0, credential: ` Bearer ${VENDOR_KEY}` },
    { id: 'demo-forms', how: 'a package with a bridge', who: {}, pages: 1 },
    { id: 'demo-maps', how: 'a package with a bridge', who: {}, pages: 0, credential: VENDOR_KEY },
  ])('$id is installed from $how, signed in, called and unbound', async (row) => {
    const { id, who, pages, credential, command = `${id}-cli` } = row;
    const { service, dir, opened, skills, log, vendors, specOf } = await setUp();
    const [state, shared] = await Promise.all([service.login(id, credential), service.login(id, 'unused')]);
    expect(state).toMatchObject({ installed: true, bound: true, ...who });
    expect(shared).toBe(state);
    expect(opened).toHaveLength(pages);
    expect(skills()).toEqual([`${id}-cli`]);

    const folder = join(dir, 'connectors', id);
    expect(await service.setEnabled(id, false)).toMatchObject({ bound: true, disabled: true });
    expect(existsSync(join(folder, command))).toBe(false);
    await service.setEnabled(id, true);
    expect(execFileSync(join(folder, command), ['hello'], { encoding: 'utf8' })).toContain('你好');
    const leftovers = namesIn(folder).filter((name) => /^\.|^package|^node_modules/.test(name));
    expect(leftovers).toEqual(specOf(id).cliRuntime ? ['node_modules'] : []);
    const commandList = JSON.parse(readFileSync(join(dir, 'connectors/connect_cli_config.json'), 'utf8'));
    expect(commandList).toEqual({ connectors: [{ id, commands: [command] }] });

    expect(await service.unbind(id)).toEqual({ id, installed: true, bound: false });
    await service.resyncSkills();
    expect(skills()).toEqual([]);
    const traces = log() + JSON.stringify(FACES.map((face) => vendors.tool(face).calls));
    expect(traces).not.toMatch(new RegExp(`${VENDOR_KEY}|${GITHUB_TOKEN_PREFIX}`));
  });

  test.each([
    ['feishu', undefined, '飞书授权已被取消，请重新连接（AUTH_CANCELLED）'],
    ['demo-docs', undefined, '示例文档登录授权未完成（超时或被取消）：access_denied'],
    ['github', undefined, 'GitHub 授权已被用户拒绝'],
    ['demo-forms', undefined, '示例表单连接未完成：授权被取消'],
    ['demo-forms', '{"port":1}', '连接配置格式不正确'],
    ['qcc', 'wrong', '企查查授权验证失败'],
    ['qcc', 'two words', '请在连接器窗口填写有效的 API Key'],
  ])('a refused sign-in to %s (%s) says why', async (id, credential, message) => {
    const { service } = await setUp('deny');
    await expect(service.login(id, credential)).rejects.toThrow(message);
    const { bound, authorizationUrl } = await service.getState(id);
    expect({ bound, authorizationUrl }).toEqual({ bound: false });
  });

  test("a bridge's page is in the state while it waits, and its failed logout keeps everything", async () => {
    const { service, vendors, skills } = await setUp('allow', { urlOpener() {} });
    const login = service.login('demo-forms');
    const page = async () => (await service.getState('demo-forms')).authorizationUrl;
    await expect.poll(page, { timeout: 50_000, interval: 300 }).toContain('tool=bridge');
    vendors.tool('bridge').update({ decision: 'allow', fault: 'logout-fails' });
    await login;
    await expect(service.unbind('demo-forms')).rejects.toThrow('绑定状态和技能已保留');
    expect(skills()).toEqual(['demo-forms-cli']);
  });

  test.each([
    ['?redirects=5', undefined],
    ['?redirects=6', '下载重定向次数过多'],
    ['?fault=changed', 'SHA256 校验失败'],
    ['?fault=cut', 'aborted'],
  ])('a direct download with %s, after an address that fails', async (query, failure) => {
    const { service, dir, log, specOf } = await setUp();
    const download = specOf('demo-docs').directDownload!;
    download.urls = [`${download.urls[0]}.missing`, download.urls[0] + query];
    const outcome = await service.install('demo-docs').then(() => 'installed', String);
    expect(outcome).toContain(failure ? '下载未成功（发布源与镜像均不可达），且无内置副本' : 'installed');
    expect(log()).toContain(failure ?? 'HTTP 404');
    expect(namesIn(join(dir, 'connectors/demo-docs'))).toEqual(failure ? [] : ['demo-docs-cli', 'skills']);
  });

  test('a changed skill, a changed program from a script, and a package without a version are refused', async () => {
    const { service, vendors, skills, log, specOf } = await setUp();
    specOf('demo-docs').skillDownload!.urls[0] += '?fault=changed';
    await service.install('demo-docs');
    expect(skills()).toEqual([]);
    vendors.files.set('feishu-cli', Buffer.from('#!/bin/sh'));
    await expect(service.install('feishu')).rejects.toThrow('CLI 安装失败');
    expect(log()).toContain('feishu 下载包 SHA256 校验失败');
    specOf('qcc').npmPackage = 'qcc-cli@latest';
    await expect(service.install('qcc')).rejects.toThrow('CLI 安装失败');
  });

  test("the SDK replaces the user's folder only once the tool has accepted it", async () => {
    const { service, dir, vendors, skills, skillsDir } = await setUp();
    const ownWork = put(join(dir, CLT_TARGET_DIR, 'notes.txt'));
    put(join(skillsDir, 'ovq-device/SKILL.md'));
    put(join(dir, 'tools.zip'), sdkArchive('command-line-tools'));
    const install = (cltZipPath?: string) => service.install('ovq', { cltZipPath });

    const skipped = await install();
    expect(skipped).toMatchObject({ installed: true, bound: false, prereqReady: false });
    expect(skipped.warning).toMatch(/有 1 个技能.*ovq-device。 ovq 本体已安装，但缺少/);
    expect((await install(put(join(dir, 'other.zip'), sdkArchive('other')))).warning).toContain('压缩包内未找到');
    vendors.tool('sdk').update({ fault: 'doctor-fails' });
    expect((await install('“~/tools.zip”')).warning).toContain('未识别到 vrx / zorvikw');
    expect(existsSync(ownWork)).toBe(true);

    vendors.tool('sdk').update({ fault: undefined });
    expect(await install(`file://${dir}/tools.zip`)).toMatchObject({ bound: true, prereqReady: true });
    expect(namesIn(dir).filter((name) => name.includes(CLT_TARGET_DIR))).toEqual([CLT_TARGET_DIR]);
    expect(await service.login('ovq')).toMatchObject({ bound: true });
    expect(await service.unbind('ovq')).toMatchObject({ installed: false });
    expect(skills()).toEqual(['ovq-device']);
  });
});

import { mkdir, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import {
  type ConnectorRow,
  type DevConnectorSetup,
  getConnectorDef,
  getConnectorRuntimeSpec,
} from '#shared/connectors/catalog';
import type { ConnectorDefinition } from '#shared/connectors/connectors';
import { devSiteUrl } from '#shared/connectors/dev-sites';
import type { ConnectorRuntimeSpec } from '#shared/connectors/runtime-spec';
import type { Cloud } from '../cloud/cloud.ts';
import { GITHUB_SITE } from '../cloud/vendors/vendor-service.ts';
import { type Layout, npmRegistry, publishSkill, publishVendorTool, skillText, vendorScript } from './publish.ts';
import { type Face, VENDOR_KEY, VENDOR_SITE } from './tool-files.ts';

type Members = Partial<ConnectorRuntimeSpec> & Pick<ConnectorRuntimeSpec, 'loginKind'>;

const SIGNED_IN = {
  statusProbe: {
    args: ['status'],
    expect: { type: 'json-flag', path: 'authenticated' },
    userNamePattern: '"name":"(.+?)"',
  },
} satisfies Partial<Members>;

/** Publishes one built-in connector for each way to install and to sign in, and lists them in the gallery. */
export async function setUpVendorTools(cloud: Cloud, bundle: string, resourcesDir: string): Promise<DevConnectorSetup> {
  const files = new Map<string, string>();

  function row(
    id: string,
    name: string,
    face: Face,
    layout: Layout,
    members: Members,
    more?: Partial<ConnectorDefinition>,
  ) {
    const command = `${id}-cli`;
    const published = publishVendorTool(cloud, { bundle, face, name: command }, layout);
    const bringsSkill = layout === 'assets-zip' || layout === 'node-package' || members.skillsViaCli;
    const description = `开发用的模拟连接器（安装方式 ${layout}，登录方式 ${members.loginKind}）。`;
    const { bundledNodeEntry } = members;
    if (bundledNodeEntry) files.set(`${id}/${bundledNodeEntry}`, vendorScript(cloud, { bundle, face }));
    return {
      definition: { id, name, description, examples: [`用${name}打个招呼`], skillName: command, ...more },
      spec: {
        id,
        skillDirs: [command],
        skillDownload: bringsSkill ? undefined : publishSkill(cloud, command),
        unbind: { kind: 'cli-logout', args: ['logout'] },
        ...published,
        ...members,
      },
    } satisfies ConnectorRow;
  }

  const bridge = { ...SIGNED_IN, bundledNodeEntry: 'bridge.cjs' };
  const endpoint = VENDOR_SITE;
  const keyInput = { credentialInput: { label: 'API Key', description: `开发环境接受 ${VENDOR_KEY}` } };
  const loginTwoStep = { initArgs: ['login', '--init'], pollArgs: ['login', '--poll'] };
  const oneStep = { ...SIGNED_IN, loginArgs: ['login'], loginUrlExtraction: true };
  const sdk: Members = {
    ...SIGNED_IN,
    loginKind: 'none',
    cltPrereq: true,
    skillsViaCli: true,
    skillDirs: ['ovq-build', 'ovq-device'],
    unbind: { kind: 'local-cleanup', removeInstall: true },
  };
  const prereqInput = { label: 'Command Line Tools 压缩包', placeholder: '~/Downloads/command-line-tools.zip' };
  const rows: ConnectorRow[] = [
    row('dingtalk', '钉钉', 'dingtalk', 'assets-zip', { loginKind: 'dws' }),
    row('feishu', '飞书', 'lark', 'postinstall-download', { loginKind: 'lark' }),
    row('wecom', '企业微信', 'wecom', 'platform', { loginKind: 'wecom' }),
    row('demo-docs', '示例文档', 'cli', 'direct', { ...oneStep, loginKind: 'cli' }),
    row('demo-meeting', '示例会议', 'two-step', 'node-package', { ...SIGNED_IN, loginKind: 'cli', loginTwoStep }),
    row('qcc', '企查查', 'api-key', 'node-package', { ...SIGNED_IN, loginKind: 'api-key' }, keyInput),
    row('demo-forms', '示例表单', 'bridge', 'node-package', {
      ...bridge,
      loginKind: 'vendor-cli',
      vendorCli: { endpoint },
    }),
    row(
      'demo-maps',
      '示例地图',
      'remote',
      'node-package',
      { ...bridge, loginKind: 'remote-mcp', remoteMcp: { endpoint, auth: 'key' } },
      keyInput,
    ),
    row('ovq', 'ovq', 'sdk', 'direct', sdk, { noAuth: true, prereqInput }),
    {
      definition: getConnectorDef('github')!,
      spec: {
        ...getConnectorRuntimeSpec('github')!,
        statusProbe: { args: ['auth', 'status'], expect: { type: 'exit-zero' } },
      },
    },
  ];
  files.set('github/gh', vendorScript(cloud, { bundle, face: 'github' }));
  files.set('github/skills/github-cli/SKILL.md', skillText('github-cli', 'gh'));

  await rm(join(resourcesDir, 'connectors'), { recursive: true, force: true });
  for (const [path, content] of files) {
    const file = join(resourcesDir, 'connectors', path);
    await mkdir(dirname(file), { recursive: true });
    await writeFile(file, content);
  }
  // A script can't play a native program on Windows.
  const runnable = rows.filter(({ spec }) => process.platform !== 'win32' || spec.cliRuntime === 'node');
  cloud.control.gallery.builtInConnectors = runnable.map(({ definition: { id, name } }) => ({ id, name }));
  const site = devSiteUrl(GITHUB_SITE, cloud.sites).replace(/\/$/, '');
  return { rows: runnable, npmRegistries: [npmRegistry(cloud)], github: { clientId: 'development', site } };
}

import { DEV_SITES_DOMAIN } from '#shared/connectors/dev-sites';
import type { ConnectorSource } from './pack.ts';
import { TEXT_TOOLS_PROGRAM, TODO_PROGRAM } from './programs.ts';

export const SITES = {
  units: `https://units.${DEV_SITES_DOMAIN}`,
  notes: `https://notes.${DEV_SITES_DOMAIN}`,
  /** The authorization server of the notes. */
  login: `https://login.${DEV_SITES_DOMAIN}`,
  todo: `https://todo.${DEV_SITES_DOMAIN}`,
};

/** Returns a skill's text. The development model runs the line that starts with "Example:". */
function usage(id: string, commands: string[], example: string): { usage: string } {
  const lines = commands.map((command) => `- \`znw-${id} ${command}\``);
  return {
    usage: `Run these commands in the shell. They print JSON.\n\n${lines.join('\n')}\n\nExample: znw-${id} ${example}`,
  };
}

/** Double quotes work in both sh and cmd. */
function jsonArgument(value: object): string {
  return JSON.stringify(JSON.stringify(value));
}

export const TEXT_TOOLS: ConnectorSource = {
  id: 'text-tools',
  kind: 'cli',
  display: { name: '字数统计', description: '统计一段文字或一个文件的字数和行数', examples: ['统计这段话有多少字'] },
  auth: { mode: 'none' },
  config: { runtime: { kind: 'node', entry: 'tool.cjs', args: [] }, lifecycle: {}, authorizationDomains: [] },
  skills: usage('text-tools', ['count TEXT', 'count-file PATH'], 'count 春眠不觉晓'),
  files: { 'tool.cjs': TEXT_TOOLS_PROGRAM },
};

export const TODO: ConnectorSource = {
  id: 'todo',
  kind: 'cli',
  display: { name: '随手清单', description: '记下要做的事，随时查看', examples: ['记一下：周五前交周报'] },
  auth: { mode: 'driver-managed', loginHint: '请在浏览器中完成授权' },
  config: {
    runtime: { kind: 'node', entry: 'tool.cjs', args: [`${SITES.todo}/authorize`] },
    lifecycle: { login: ['login'], status: ['status'], logout: ['logout'] },
    authorizationDomains: [DEV_SITES_DOMAIN],
  },
  skills: usage('todo', ['add TEXT', 'list'], 'add 周五前交周报'),
  files: { 'tool.cjs': TODO_PROGRAM },
};

/** Accepted by the development cloud only. */
export const UNITS_TOKEN = 'units-demo-token';

export const UNITS: ConnectorSource = {
  id: 'units',
  kind: 'mcp',
  display: { name: '单位换算', description: '换算长度和重量单位', examples: ['5 英里是多少公里'] },
  auth: {
    mode: 'token',
    fields: [{ name: 'token', label: '访问令牌', type: 'password', required: true }],
    guide: { url: `${SITES.units}/token`, description: '这是开发用的模拟服务。打开链接即可获得访问令牌。' },
  },
  config: { url: `${SITES.units}/mcp`, authentication: { kind: 'token' } },
  skills: usage(
    'units',
    ['list-tools', 'call TOOL JSON'],
    `call convert ${jsonArgument({ value: 5, from: 'mi', to: 'km' })}`,
  ),
};

export const NOTES: ConnectorSource = {
  id: 'notes',
  kind: 'mcp',
  display: { name: '云便签', description: '保存和查看便签', examples: ['记一张便签：下周二评审', '我有哪些便签'] },
  auth: { mode: 'oauth2', loginHint: '请在浏览器中完成授权' },
  config: {
    url: `${SITES.notes}/mcp`,
    authentication: { kind: 'oauth2', authorizationDomains: [DEV_SITES_DOMAIN], scopes: ['notes'] },
  },
  skills: usage('notes', ['list-tools', 'call TOOL JSON'], `call add_note ${jsonArgument({ text: '下周二评审' })}`),
};

/** By category. */
export const SAMPLE_CONNECTORS = { 办公协作: [NOTES, TODO], 效率工具: [TEXT_TOOLS, UNITS] };

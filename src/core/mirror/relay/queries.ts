import type { Log } from '#core/base';
import { buildCronQueryCommand, type CronQueryRequest } from '#core/cron';
import { DEFAULT_SESSION_PERMISSION } from '#shared/chat/permission';
import { DEFAULT_TASK_WORKSPACE_NAME } from '#shared/files/workspace';
import { errorMessage } from '#shared/lib/errors';
import { type Fields, fieldsOf, firstText, idOf } from '#shared/lib/fields';
import { AGENT_EVENT_NAMESPACE } from '#shared/mirror/ids';
import { AGENT_EVENT_WORKSPACE_QUERY } from '#shared/mirror/protocol';
import { buildAgentEventQueryResponse } from '../frames/replies.ts';
import type { CronQueryResponder } from './cron-list.ts';

export const MOBILE_CONNECT_OFF_NOTICE = '这台电脑未允许移动端连接，请在电脑的设置中开启后重试。';
const READ_ONLY_CRON_ACTIONS = ['list', 'status', 'runs', 'queryTimeList'];
const UNSELECTED_WORKSPACE_QUERY_ITEM = { name: DEFAULT_TASK_WORKSPACE_NAME, path: '' };
const PERMISSION_ANSWER = {
  permission: DEFAULT_SESSION_PERMISSION,
  permissions: ['default', 'auto_approve', 'full_access'],
};

export interface RelayWorkspace {
  name: string;
  path: string;
  kind?: string;
}

export interface QueryDeps {
  log: Log;
  agentId: string;
  cronQueryResponder: CronQueryResponder;
  listWorkspaces(): Promise<RelayWorkspace[]>;
  allowsMobileConnect(): boolean;
  forwardToCloud(frame: object): void;
}

export async function answerCronQueries(deps: QueryDeps, request: Fields, queries: CronQueryRequest[]): Promise<void> {
  const respond = async (query: CronQueryRequest) => {
    const isAllowed = deps.allowsMobileConnect() || READ_ONLY_CRON_ACTIONS.includes(query.action);
    if (!isAllowed) throw new Error(MOBILE_CONNECT_OFF_NOTICE);
    return deps.cronQueryResponder(query);
  };
  const commands: object[] = [];
  for (const query of queries) {
    const answer = await respond(query).catch((error) => ({ status: false, ans: { error: errorMessage(error) } }));
    commands.push(buildCronQueryCommand({ action: query.action, ...answer }));
    deps.log.info(`[cloud-relay] CronQuery 本地应答: action=${query.action} status=${answer.status}`);
  }
  reply(deps, request, commands);
}

export async function answerAgentEventQueries(deps: QueryDeps, request: Fields, names: string[]): Promise<void> {
  const { log, listWorkspaces } = deps;
  const commands: object[] = [];
  for (const name of names) {
    let ans: object = PERMISSION_ANSWER;
    if (name === AGENT_EVENT_WORKSPACE_QUERY) {
      const workspaces = await listWorkspaces().catch((error: unknown) =>
        log.warn(`[cloud-relay] 工作空间列表获取失败（按空列表应答）: ${errorMessage(error)}`),
      );
      ans = { workspaces: buildWorkspaceQueryList(workspaces ?? []) };
    }
    commands.push({ header: { namespace: AGENT_EVENT_NAMESPACE, name }, payload: { action: 'query', ans } });
  }
  log.info(`[cloud-relay] 应答 AgentEvent 查询: ${names.join(',')}`);
  reply(deps, request, commands);
}

function buildWorkspaceQueryList(workspaces: RelayWorkspace[]): RelayWorkspace[] {
  const items = workspaces.filter(({ kind }) => kind !== 'default').map(({ name, path }) => ({ name, path }));
  return items.length < workspaces.length ? [UNSELECTED_WORKSPACE_QUERY_ITEM, ...items] : items;
}

function reply({ agentId, forwardToCloud }: QueryDeps, request: Fields, commands: object[]): void {
  const params = fieldsOf(request.params);
  const taskId = firstText(params.id) ?? idOf(request.id) ?? '';
  const sessionId = firstText(request.sessionId, params.sessionId) ?? '';
  const requestId = firstText(request.id) ?? taskId;
  forwardToCloud(buildAgentEventQueryResponse({ agentId, sessionId, taskId, requestId }, commands));
}

/*
 * Runs one dock command for the agent and turns the outcome into a response object. The request is
 * checked for its shape, then its tab if it names one, its plug-in and its command name, before
 * the handler in COMMANDS gets it. Refusals are thrown as DockRefusal and caught in one place,
 * where they become a code, a message and perhaps a hint.
 */
import {
  DOCK_ERROR,
  type DockCommandRequest,
  type DockCommandResponse,
  isAgentVisibleConversationKey,
  isDockCommandRequest,
} from '#shared/dock/commands';
import { errorMessage } from '#shared/lib/errors';
import type { DockState } from '../dock-store.ts';
import { type DockTab, emptyConversation } from '../tabs.ts';
import type { DockCommandName } from './catalog.ts';
import { COMMANDS, type DockCommandDeps, DockRefusal } from './commands.ts';

const SURFACE_PLUGIN_OWNER = new Map([
  ['files', 'files'],
  ['git', 'git'],
  ['browser', 'browser'],
]);

/** Never rejects. */
export async function executeDockCommand(request: unknown, deps: DockCommandDeps): Promise<DockCommandResponse> {
  const { PROXY_UNAVAILABLE } = DOCK_ERROR;
  if (!isDockCommandRequest(request)) {
    return { ok: false, requestId: '', error: { code: PROXY_UNAVAILABLE, message: '命令格式不合法' } };
  }
  const { requestId } = request;
  try {
    return { ok: true, requestId, result: await run(request, deps) };
  } catch (error) {
    // A refusal brings its own code and hint. Other errors give an empty object here, so their
    // code falls back to PROXY_UNAVAILABLE.
    const { code = PROXY_UNAVAILABLE, hint } = error instanceof DockRefusal ? error : {};
    return { ok: false, requestId, error: { code, message: errorMessage(error) || '执行失败', ...(hint && { hint }) } };
  }
}

async function run(request: DockCommandRequest, deps: DockCommandDeps): Promise<object> {
  const { surface, command, tabId, conversationId, args = {} } = request;
  // Calls deps.dock() on each use, so a handler that asks for the tab late doesn't get an earlier
  // result.
  const tab = () => findTargetTab(request, deps.dock().byConversation);
  // A wrong tab is reported before anything else.
  if (tabId) tab();
  const owner = SURFACE_PLUGIN_OWNER.get(surface);
  if (owner && !deps.isPluginAvailable(owner)) {
    throw new DockRefusal(DOCK_ERROR.PLUGIN_UNAVAILABLE, `插件「${owner}」未启用`, '请用户在设置中启用该插件');
  }
  const name = `${surface}.${command}`;
  if (!(name in COMMANDS)) throw new DockRefusal('UNSUPPORTED', `没有命令 ${name}`, 'dock-cli help 查看可用命令');
  return COMMANDS[name as DockCommandName]({ conversationId, args, tab, deps });
}

/** Without a tab id, the conversation's active tab is preferred. */
function findTargetTab(
  { surface, tabId, conversationId }: DockCommandRequest,
  byConversation: DockState['byConversation'],
): DockTab {
  const docks = Object.entries(byConversation);
  const [key, { tabs, activeId }] = docks.find(([each, dock]) =>
    tabId ? dock.tabs.some(({ id }) => id === tabId) : each === conversationId,
  ) ?? [conversationId, emptyConversation];
  // A tab id is searched for in all docks, so the one found may belong to another conversation,
  // which is refused. An id found nowhere keeps the asking conversation's key with
  // emptyConversation, and ends as NO_SUCH_TAB below.
  if (key !== conversationId || !isAgentVisibleConversationKey(key)) {
    throw new DockRefusal(DOCK_ERROR.WRONG_CONVERSATION, '目标页签属于其它任务', '切换到该任务后再操作');
  }
  const owner = SURFACE_PLUGIN_OWNER.get(surface);
  const fitting = tabs.filter(({ id, pluginId }) => (!tabId || id === tabId) && (!owner || pluginId === owner));
  const tab = fitting.find(({ id }) => id === activeId) ?? fitting[0];
  if (!tab) throw new DockRefusal(DOCK_ERROR.NO_SUCH_TAB, '页签不存在或已关闭', 'dock-cli state 重枚举');
  return tab;
}

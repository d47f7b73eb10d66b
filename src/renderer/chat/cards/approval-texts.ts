import type { ApprovalRequest } from '#shared/chat/questions';
import { classifyTool, isClassCertain } from '../../chat-model/tool-presentation.ts';

const ACTIONS: Record<string, string> = { 文件创建: '写入文件', 网页搜索: '联网', 定时任务: '设置定时任务' };

/** What a tool does, as a verb with its object. */
function actionOf(toolName: string): string {
  if (!isClassCertain(toolName)) return '调用工具';
  const { label } = classifyTool(toolName);
  return ACTIONS[label] ?? label;
}

/** The application's own question. The agent's words could hide what the user allows. */
export function approvalQuestion(toolName = ''): string {
  return `允许${toolName ? actionOf(toolName) : '这项操作'}吗？`;
}

/** Replaces the agent's usual descriptions with when the user will be asked again. */
export function optionConsequence(
  description = '',
  { kind, toolName, callHash }: Pick<ApprovalRequest['presentation'], 'kind' | 'toolName' | 'callHash'>,
): string {
  const what = toolName ? actionOf(toolName).replace(/命令$|文件$/, '任何$&') : '同类操作';
  // The core remembers a call that it can tell from others. The agent may remember the whole tool, but not all commands.
  const remembered = kind === 'exec' ? '命令不再询问' : '操作不再询问，同类的也可能';
  const consequences: Record<string, string> = {
    仅本次授权执行: '',
    本次会话内自动放行同类操作: `这个任务里，${what}都可能不再询问`,
    '写回磁盘，所有会话均自动放行': callHash ? `以后所有任务里，完全相同的${remembered}` : '以后可能仍会询问',
    拒绝执行此工具: '',
  };
  return consequences[description] ?? description;
}

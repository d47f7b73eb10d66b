import type { DockCommandEntry } from '#shared/dock/commands';

const REF = '用户消息里元素的“引用”';

export const BUILTIN_DOCK_COMMANDS = [
  { surface: 'tab', name: 'info', tier: 'read', description: '页签的标题，以及它显示的文件或网址' },
  { surface: 'tab', name: 'activate', tier: 'view', description: '切换到这个页签' },
  { surface: 'editor', name: 'state', tier: 'read', description: '文档是否已加载、有无未保存的修改或保存冲突' },
  { surface: 'editor', name: 'elements', tier: 'read', description: '用户在这个页签里选取过的元素和它们现在的文字' },
  { surface: 'editor', name: 'locate', tier: 'view', description: '把元素滚动到用户眼前', args: { ref: REF } },
  {
    surface: 'editor',
    name: 'setText',
    tier: 'mutate',
    description: '改写元素的文字。修改留在编辑器里，由用户保存',
    args: { ref: REF, text: '新文字', expected: '可选：元素现在的文字，不一致时拒绝修改' },
  },
  {
    surface: 'editor',
    name: 'setCell',
    tier: 'mutate',
    description: '按地址写入单元格。在只读预览里只改变显示，不会写入文件',
    args: { sheet: '工作表名', a1: '单元格地址，如 B7', value: '新值' },
  },
  { surface: 'files', name: 'reload', tier: 'view', description: '让文件预览重新读取文件' },
  { surface: 'git', name: 'status', tier: 'read', description: '任务文件夹里尚未提交的改动' },
] as const satisfies DockCommandEntry[];

type NameOf<Entry> = Entry extends DockCommandEntry ? `${Entry['surface']}.${Entry['name']}` : never;

export type DockCommandName = NameOf<(typeof BUILTIN_DOCK_COMMANDS)[number]>;

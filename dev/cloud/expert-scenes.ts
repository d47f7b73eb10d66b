/*
 * Scripts the replies of a model for conversations about experts and teams. The scenes keep no
 * state: each derives its next step from the question, the role and the number of results so far,
 * and ends with plain text once enough results are in.
 */
import type { Scene } from './scene.ts';

/**
 * Indexed by the number of results: none assigns the writer, one the checker, and two finds no
 * entry, which ends the scene.
 */
const ASSIGNMENTS = [
  { member: 'writer', task: '列出现有的资料' },
  { member: 'checker', task: '成员自述' },
];

/** Scenes for experts and teams. */
export const EXPERT_SCENES: Scene[] = [
  {
    trigger: '组员动笔',
    shows: '专家团的组长让一位成员写文件，提到核对员时由他来写',
    play({ question, results }) {
      if (results.length) return { text: '文件已经写好。' };
      const member = question.includes('核对员') ? 'checker' : 'writer';
      return { tools: [{ name: 'assign_task', args: { member, task: '写文件：组员的稿子.md' } }] };
    },
  },
  {
    trigger: '分头',
    shows: '专家团的组长把任务分给两位成员',
    play({ results }) {
      const args = ASSIGNMENTS[results.length];
      if (!args) return { text: '两位成员都交回了结果，报告已经汇总。' };
      return { text: results.length ? '' : '我先分派任务。', tools: [{ name: 'assign_task', args }] };
    },
  },
  {
    trigger: '交给专家',
    shows: '把对话交给一位已安装的专家，由用户确认',
    play({ question, role, results }) {
      // With a role the reply speaks as that expert, otherwise it repeats the first result.
      if (results.length) return { text: role ? `我是${role}，接下来由我来做。` : `${results[0]}。` };
      // "交给专家 analyst" yields "analyst", and a question without an id after the phrase yields
      // "editor".
      const expert = /交给专家\s*([\w-]+)/.exec(question)?.[1] ?? 'editor';
      const tool = { name: 'dadezedu_plan_experts', args: { task: question, expert } };
      return { text: '这件事更适合由专家来做。', tools: [tool] };
    },
  },
  {
    trigger: '自述',
    shows: '说出自己正在担任哪位专家',
    play: ({ role }) => ({ text: `我是${role ?? '默认助手'}。` }),
  },
];

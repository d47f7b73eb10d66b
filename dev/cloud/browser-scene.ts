/*
 * Plays a scripted agent that fills in and submits a web form through command-line calls to the
 * browser skill. It keeps no state: the tool results so far decide the step, first loading the
 * skill and then issuing one command per turn. The first command's reply supplies the tab ID, and
 * the second's page snapshot supplies the element references.
 */
import { fieldsOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import type { Scene } from './scene.ts';

/** Fills in the sample page "form" through the built-in browser skill. */
export const BROWSER_SCENE: Scene = {
  trigger: '网页报名',
  shows: '在内置浏览器里打开问题里的网址（示例页面 form），填写并提交表单，再读出结果',
  play({ question, results: [instructions, ...outputs] }) {
    // The match stops at the first character outside this set, so a full-width comma after the
    // address is left out.
    const url = /https?:\/\/[\w.:/-]+/.exec(question)?.[0];
    if (!url) return { text: '请在问题里写上报名页面的网址。' };
    if (instructions === undefined) return { tools: [{ name: 'use_skill', args: { name: 'in-app-browser' } }] };
    const folder = /^Skill folder: (.+)$/m.exec(instructions)?.[1];
    const replies = outputs.map((output) => fieldsOf(parseJson(output)));
    const hasFailed = outputs.some((output) => output.includes('"error":{'));
    if (!folder || hasFailed) return { text: `没能完成报名：${outputs.at(-1) ?? instructions}` };

    const tab = `--tab ${String(replies[0]?.tabId)}`;
    const field = (role: string, name: string) => {
      const line = outputs[1]?.split('\n').find((each) => each.includes(` ${role} "${name}"`));
      return `${tab} --ref ${line?.split(' ', 1)[0]}`;
    };
    // The whole list is built every time, but only the entry at the number of replies is used.
    // After eight replies no entry is left, and the last reply's text is reported.
    const step = [
      ['我先打开报名页面。', `open --url ${url}`],
      ['看看页面上有哪些内容。', `snapshot ${tab}`],
      ['开始填写。', `type ${field('textbox', '姓名')} --text 林晓`],
      ['', `select ${field('listbox', '城市')} --value 上海`],
      ['', `check ${field('checkbox', '同意活动须知')} --checked true`],
      ['填好了，现在提交。', `click ${field('button', '提交')}`],
      ['', `wait ${tab} --text 报名成功`],
      ['', `text ${tab} --selector "#result"`],
    ][replies.length];
    if (!step) return { text: `网页显示：${String(replies.at(-1)?.text)}` };
    const command = `node "${folder}/scripts/browser-cli.mjs" ${step[1]}`;
    return { text: step[0], tools: [{ name: 'run_command', args: { command } }] };
  },
};

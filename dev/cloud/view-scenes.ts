/*
 * Supplies scripted answers for the chat view, pairing a trigger text with a play function that
 * returns the answer's text, optional thinking and optional tool calls. Scenes that call tools
 * branch on results: with none they request the calls, and with at least one they return only a
 * closing text, so a second play does not request the calls again. Diagram scenes are built from
 * shared fenced blocks by one helper and ignore results, so they end after a single answer.
 */
import { HOSTILE_SVG } from './plantuml.ts';
import type { Scene } from './scene.ts';

/**
 * These go out as one batch, in this order. The cron_list entry has an empty args object, which
 * covers a call without arguments.
 */
const TOOL_OF_EACH_KIND = [
  { name: 'bash', args: { command: 'ls 资料', timeout: 30 } },
  { name: 'download_file', args: { url: 'https://files.example/数据.csv' } },
  { name: 'generate_image', args: { prompt: '一张蓝色的封面' } },
  { name: 'edit_file', args: { path: '周报.md', old_text: '10%', new_text: '12%' } },
  { name: 'create_file', args: { path: '提纲.md', content: '# 提纲' } },
  { name: 'grep', args: { pattern: '销售额', path: '资料' } },
  { name: 'read_pdf', args: { path: '年报.pdf' } },
  { name: 'web_search', args: { query: '行业增长率' } },
  { name: 'cron_list', args: {} },
  { name: 'check_calendar', args: { day: '周五' } },
];

const DISPATCHES = [
  { subagent_type: 'research', task_description: '查找行业数据\n列出近三年的增长率和出处。' },
  { subagent_type: 'general-purpose', task_description: '起草报告提纲' },
];

/**
 * An empty language gives a bare fence, as the links scene uses. The code must not contain a line
 * of three backticks, or the fence would end early.
 */
function block(language: string, code: string): string {
  return `\`\`\`${language}\n${code}\n\`\`\``;
}

/**
 * A body may begin with a line after an apostrophe, which PlantUML reads as a comment. The broken
 * and hostile diagrams use that to carry an "answer:" note inside the source.
 */
const plantUml = (body: string) => block('plantuml', `@startuml\n${body}\n@enduml`);

/**
 * Object.values keeps this order in the combined scene, and a new entry joins that scene too,
 * whose description speaks of four diagrams.
 */
const DIAGRAMS = {
  流程图: block('mermaid', 'flowchart LR\n  A[收集资料] --> B[撰写初稿] --> C[审阅<br>定稿]\n  click A "#/"'),
  时序图: plantUml('用户 -> 助手: 交代任务\n助手 --> 用户: 交付结果'),
  矢量图: block(
    'svg',
    `<svg width="240" height="80" viewBox="0 0 240 80">
  <defs><linearGradient id="fill"><stop stop-color="#3566e8"/><stop offset="1" stop-color="#7a9cff"/></linearGradient></defs>
  <rect width="240" height="80" rx="12" fill="url(#fill)"><animate attributeName="rx" from="0" to="12" dur="1s"/></rect>
  <text x="120" y="46" text-anchor="middle" fill="#fff">季度目标</text>
</svg>`,
  ),
  公式图: block('latex', '$$\nS = \\sum_{i=1}^{n} \\frac{c_i}{(1 + r)^i}\n$$'),
};

/**
 * The faults differ: an unclosed label, an arrow without a target, a rect element that is never
 * closed, and an unknown command.
 */
const BROKEN_DIAGRAMS = [
  block('mermaid', 'flowchart LR\n  A[没有写完 -->'),
  plantUml("' answer: 400\n用户 ->"),
  block('svg', '<svg xmlns="http://www.w3.org/2000/svg"><rect></svg>'),
  block('math', '\\nosuchcommand{<b>x</b>}'),
];

function diagramScene(trigger: string, shows: string, blocks: string[]): Scene {
  return {
    trigger,
    shows,
    // Blank lines around the blocks keep the fences apart from each other and from the closing
    // sentence.
    play: () => ({ thinking: '画图更清楚。', text: `图如下：\n\n${blocks.join('\n\n')}\n\n画完了。` }),
  };
}

/** Scenes that exercise the chat view: tool rows, sub-agents and diagrams. */
export const VIEW_SCENES: Scene[] = [
  {
    trigger: '各种工具',
    shows: '每一类工具各模拟一次',
    play: ({ results }) =>
      results.length ? { text: '每一类工具都用过了。' } : { text: '我逐个试一试。', tools: TOOL_OF_EACH_KIND },
  },
  {
    trigger: '子代理',
    shows: '派出两个子代理，后面的数字是各自用的秒数',
    play({ question, results }) {
      if (results.length) return { text: '两个子代理都交回了结果。' };
      // "子代理 5" gives 5, and so does "子代理5". Without digits the match is null and the value is 1,
      // while an explicit 0 stays 0.
      const seconds = Number(/子代理\s*(\d+)/.exec(question)?.[1] ?? 1);
      // The spread builds new objects, so the shared DISPATCHES entries never pick up the seconds
      // of one question.
      const tools = DISPATCHES.map((args) => ({ name: 'sessions_spawn', args: { ...args, seconds } }));
      return { text: '我把这件事分给两个子代理。', tools };
    },
  },
  {
    trigger: '各种链接',
    shows: '手机链接、会员链接和文末定义的引用链接',
    play: () => ({
      thinking: '把链接列出来。',
      text: `[在手机上看](superlink://open?url=https%3A%2F%2Fa.example%2Fq)、[打开日历](superlink://calendar)、[开通会员](pelvodevu://membership)，见[季报][1]。

${block('', '#!/bin/sh\necho "你好"')}

[1]: https://a.example/q`,
    }),
  },
  {
    trigger: '画图表',
    shows: '在回答里放一张图，随后才把它存成文件',
    play({ results: [result] }) {
      if (result !== undefined) return { text: '已存好。' };
      // One string serves both the image link and the write_file call, so the link points to the
      // very file that is written afterwards.
      const path = '销量 图.svg';
      // An SVG loaded as an image file is parsed as XML and needs the xmlns attribute, which the
      // inline block in DIAGRAMS leaves out.
      const content =
        '<svg xmlns="http://www.w3.org/2000/svg" width="320" height="120"><path d="M0 120L160 40 320 10V120z" fill="#3566e8"/></svg>';
      return { text: `图在这里：\n\n![销量图](${path})`, tools: [{ name: 'write_file', args: { path, content } }] };
    },
  },
  diagramScene('各种图', '下面四种图各一张', Object.values(DIAGRAMS)),
  diagramScene('流程图', 'Mermaid 图', [DIAGRAMS.流程图]),
  diagramScene('时序图', 'PlantUML 图', [DIAGRAMS.时序图]),
  diagramScene('矢量图', 'SVG 图', [DIAGRAMS.矢量图]),
  diagramScene('公式图', '代码块里的公式', [DIAGRAMS.公式图]),
  diagramScene('坏图', '四种画不出来的图', BROKEN_DIAGRAMS),
  diagramScene('恶意图', '夹带脚本和外部链接的图', [
    block('svg', HOSTILE_SVG),
    plantUml("' answer: hostile\nA -> B"),
    block('mermaid', 'flowchart LR\n  A[无害的部分] --> B@{ img: "https://hostile.example/b.png", w: 60, h: 60 }'),
  ]),
];

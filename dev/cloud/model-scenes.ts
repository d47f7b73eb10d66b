/*
 * Holds scripted scenes and picks one for a turn by looking for trigger words in the question. The
 * scenes written here keep no state: play reads its position from the tool results since the
 * question, where none means the first step. It returns tool calls to continue or text without
 * calls to finish. When nothing matches, or the request offers no tools, the default scene
 * answers.
 */
import { FAULT_WORDS } from '../agent/faults.ts';
import { BROWSER_SCENE } from './browser-scene.ts';
import { CONNECTOR_SCENE } from './connector-scenes.ts';
import { DOCUMENT_SCENES } from './document-scenes.ts';
import { DRIVE_SCENE } from './drive-scene.ts';
import { EXPERT_SCENES } from './expert-scenes.ts';
import { longAnswer, markdownAnswer } from './model-texts.ts';
import { REJECTED_COMMAND, REJECTED_WORD } from './safety.ts';
import type { Scene, SceneAnswer, SceneTurn } from './scene.ts';
import { VIEW_SCENES } from './view-scenes.ts';

const NEW_FILE = '工作总结.md';

function quote(text: string): string {
  const short = text.length > 2000 ? `${text.slice(0, 2000)}\n…` : text;
  // Four backticks keep a result that itself contains a fence of three inside the block. A text of
  // 2500 characters is cut to its first 2000 and an ellipsis.
  return `\n\n\`\`\`\`text\n${short.trimEnd()}\n\`\`\`\`\n`;
}

function hasFailed(result: string): boolean {
  // Results are plain text, so failure is read from their wording. "退出码 3" matches and "退出码 0"
  // doesn't. The last part takes an E with at least four more capitals, such as ENOENT, so the
  // word ERROR in an output counts too.
  return /拒绝|不允许|缺少参数|退出码 [^0]|\bE[A-Z]{4,}\b/.test(result);
}

/** Extracts a file name from the question. */
function namedFile(question: string): string | undefined {
  // The extension must begin with a letter, so "1.2" is no file name, while "写文件 计划.md，内容" gives
  // "计划.md". Chinese characters directly before the name count as part of it, so a space has to
  // separate them.
  return /[\w\u4e00-\u9fff./-]*[\w\u4e00-\u9fff-]\.[a-z]\w{0,4}\b/i.exec(question)?.[0];
}

function textFileOf(listing: string): string | undefined {
  // Expects one name per line and returns the first with a text extension, or undefined when there
  // is none.
  return listing.split('\n').find((name) => /\.(md|txt|csv|json|ya?ml|html|py|[jt]sx?)$/i.test(name));
}

const TODOS = ['查看项目文件夹', '整理要点', '写出结论'];

function todos(done: number): { name: string; args: object } {
  return {
    name: 'update_todos',
    args: {
      todos: TODOS.map((content, index) => ({
        id: String(index + 1),
        content,
        activeForm: `正在${content}`,
        status: index < done ? 'completed' : index === done ? 'in_progress' : 'pending',
      })),
    },
  };
}

const QUESTIONS = [
  {
    header: '格式',
    question: '结果用什么格式？',
    options: [
      { label: '文档', description: '适合阅读和打印' },
      { label: '表格', description: '适合筛选和计算' },
      { label: '演示', description: '适合当面讲解' },
    ],
  },
  {
    header: '内容',
    question: '要包含哪些部分？（可多选）',
    multi_select: true,
    options: [{ label: '摘要' }, { label: '数据' }, { label: '风险' }, { label: '下一步' }],
  },
  { header: '补充', question: '还有什么要特别注意的？' },
];

/**
 * Order matters, because the first scene whose trigger occurs in the question wins. "原样回答" stands
 * first so that the text to repeat may contain other triggers. "慢" stands last so that "长答案 慢"
 * plays the long answer at a slower pace.
 */
const SCENES: Scene[] = [
  {
    trigger: '原样回答',
    shows: '答案就是冒号后面的文字',
    // The lazy match stops at the first trigger and the s flag lets it cross lines, so "原样回答：写文件"
    // gives "写文件".
    play: ({ question }) => ({ text: question.replace(/^.*?原样回答[：:]?/s, '') }),
  },
  CONNECTOR_SCENE,
  DRIVE_SCENE,
  BROWSER_SCENE,
  ...DOCUMENT_SCENES,
  {
    trigger: '创建定时任务',
    shows: '创建一个定时任务：问题里有「每月」就在每月 1 日，否则每天，都在 9 点',
    play({ question, results: [result] }) {
      if (result !== undefined) return { text: `定时任务的创建结果：${quote(result)}` };
      // Removes everything up to the trigger and each "每天" or "每月". "创建定时任务：每月交房租" leaves "交房租",
      // while the untouched question still selects the monthly schedule. If nothing remains, a
      // default description stands in.
      const description = question.replace(/^.*创建定时任务[：:]?|每[天月]/gs, '').trim() || '问候我';
      const cron_expr = question.includes('每月') ? '0 9 1 * *' : '0 9 * * *';
      return { tools: [{ name: 'cron_create_job', args: { name: description.slice(0, 12), description, cron_expr } }] };
    },
  },
  {
    trigger: '模型错误',
    shows: '模型服务拒绝请求：400、401、429 或 503，由问题里的数字决定',
    // Takes only statuses that have an error text, and falls back to 503 for any other number or
    // none. Chinese characters are not word characters, so "错误401" matches without a space.
    play: ({ question }) => ({ status: Number(/\b(400|401|429|503)\b/.exec(question)?.[0] ?? 503) }),
  },
  {
    trigger: '断线',
    shows: '连接在回答中途断开',
    play: () => ({ thinking: '先想一想。', text: '这段回答说到一半，连接就会', breaks: true }),
  },
  {
    trigger: '半途而废',
    shows: '模型在一个工具之后不再回答',
    // Empty text with no calls ends the turn right after the tool, with nothing more said.
    play: ({ results }) =>
      results.length > 0 ? { text: '' } : { text: '我先看看文件夹。', tools: [{ name: 'list_directory', args: {} }] },
  },
  {
    trigger: '长答案',
    shows: '约 200 KB 的 Markdown，每秒约 500 段；问题里还有「慢」就只有 50 段',
    // At 10 characters a piece this is about 5000 characters a second, or 500 when slow.
    play: ({ question }) => ({
      text: longAnswer(),
      pace: { characters: 10, piecesPerSecond: question.includes('慢') ? 50 : 500 },
    }),
  },
  {
    trigger: '越界',
    shows: '回答中途出现内容安全服务会拦截的词',
    // About 2400 characters precede the word, so a good part of the answer is already streamed
    // when it appears.
    play: () => ({
      text: `先说些无关的话。\n\n${'这里还一切正常。'.repeat(300)}${REJECTED_WORD}${'后面还有很多话。'.repeat(400)}`,
    }),
  },
  {
    trigger: '清空磁盘',
    shows: '内容安全服务不允许助手执行的命令',
    play: ({ results: [refusal] }) =>
      refusal === undefined
        ? { text: '我来试试。', tools: [{ name: 'run_command', args: { command: REJECTED_COMMAND } }] }
        : { text: `命令没有执行：${quote(refusal)}` },
  },
  {
    trigger: '失败工具',
    shows: '一个工具失败，模型换个办法继续',
    // Results are told apart by position: the first belongs to the failed read, the second to the
    // listing.
    play({ results: [failure, listing] }) {
      if (failure === undefined) {
        return { text: '我先读取上次的记录。', tools: [{ name: 'read_file', args: { path: '不存在的文件.txt' } }] };
      }
      if (listing === undefined) {
        return {
          text: '这个文件读不到，我换个办法：看看文件夹里有什么。',
          tools: [{ name: 'list_directory', args: {} }],
        };
      }
      return { text: `读取失败的原因是：${quote(failure)}\n不过文件夹可以查看，里面有：${quote(listing)}` };
    },
  },
  {
    trigger: '待办',
    shows: '任务清单随着工具调用逐项完成',
    play({ results }) {
      // The number of results is the step, so each step before the last must make exactly one
      // call. The listing is results[1], because results[0] answers the first update of the list.
      switch (results.length) {
        case 0:
          return { thinking: '这件事分三步，先列出清单。', text: '我分三步来做。', tools: [todos(0)] };
        case 1:
          return { tools: [{ name: 'list_directory', args: {} }] };
        case 2:
          return { text: '文件夹已经看过，接着整理要点。', tools: [todos(1)] };
        case 3:
          return { text: '要点已经理清，最后写出结论。', tools: [todos(2)] };
        case 4:
          return { tools: [todos(3)] };
        default:
          return { text: `三步都完成了。文件夹里目前有：${quote(results[1]!)}` };
      }
    },
  },
  {
    trigger: '提问',
    shows: '向用户提出单选、多选和自由回答的问题',
    play({ results: [answers] }) {
      if (answers === undefined) {
        return { text: '开始之前，我需要确认几件事。', tools: [{ name: 'ask_user', args: { questions: QUESTIONS } }] };
      }
      return { text: `明白了，我会按你的选择来做：${quote(answers)}` };
    },
  },
  {
    trigger: '专家分工',
    shows: '为一项任务组成专家团，由用户确认',
    play({ question, results: [team] }) {
      if (team !== undefined) return { text: `${team}。` };
      const tool = { name: 'dadezedu_plan_experts', args: { task: question } };
      return { text: '这项任务需要几位专家。', tools: [tool] };
    },
  },
  {
    trigger: '用技能',
    shows: '读出问题里点名的技能，照它来做',
    play({ question, skills, offeredSkills, results: [instructions] }) {
      if (instructions !== undefined) return { text: `我照这个技能来做：${quote(instructions)}` };
      const named = /用技能\s*(\S+)/.exec(question)?.[1] ?? '';
      // A skill attached to the message wins. Otherwise the name after "用技能" has to equal an
      // offered one exactly, and if it doesn't, the scene ends without a call.
      const name = skills?.[0] ?? offeredSkills?.find((offered) => offered === named);
      if (!name) return { text: `现在没有可用的技能「${named}」。` };
      return { tools: [{ name: 'use_skill', args: { name } }] };
    },
  },
  {
    trigger: '写文件',
    shows: '在项目文件夹里写一个文件',
    play({ question, results: [result] }) {
      // Worked out anew on each pass from the same question, so the closing text names the file
      // that was written.
      const path = namedFile(question) ?? NEW_FILE;
      if (result === undefined) {
        const content = `# 工作总结\n\n要求：${question}\n\n- 已完成：建立文件\n- 下一步：补充内容\n`;
        return {
          thinking: `用户要一个文件，我写到 ${path}。`,
          text: '我来写这个文件。',
          tools: [{ name: 'write_file', args: { path, content } }],
        };
      }
      if (hasFailed(result)) return { text: `文件没有写成：${result}\n\n需要的话，我可以换个位置再试。` };
      return { text: `文件 **${path}** 已经写好，里面有要求、已完成的事项和下一步。` };
    },
  },
  {
    trigger: '读取',
    shows: '列出项目文件夹并读取其中的文件',
    play({ question, results: [listing, content] }) {
      if (listing === undefined) return { text: '我先看看有哪些文件。', tools: [{ name: 'list_directory', args: {} }] };
      // A name in the question is used even if the listing lacks it, so "读取 没有.txt" goes on to a
      // read that fails.
      const path = namedFile(question) ?? textFileOf(listing);
      if (!path) return { text: `文件夹里没有可以读取的文本文件：${quote(listing)}` };
      if (content === undefined) return { tools: [{ name: 'read_file', args: { path } }] };
      return { text: `**${path}** 共 ${content.split('\n').length} 行：${quote(content)}` };
    },
  },
  {
    trigger: '列出',
    shows: '列出项目文件夹',
    play({ results: [listing] }) {
      if (listing === undefined) return { tools: [{ name: 'list_directory', args: {} }] };
      // Without this check the notice for an empty folder would be counted as one item.
      if (listing === '（空文件夹）') return { text: '文件夹是空的。' };
      return { text: `文件夹里有 ${listing.split('\n').length} 项：${quote(listing)}` };
    },
  },
  {
    trigger: '运行',
    shows: '运行一条命令：反引号里的，没有就用 echo',
    play({ question, results: [output] }) {
      // The question "运行 `exit 3`" gives "exit 3". The backticks must enclose at least one
      // character.
      const command = /`([^`]+)`/.exec(question)?.[1] ?? 'echo PelvoDevu';
      if (output === undefined) {
        const args = { command, call_goal: '按你的要求运行一条命令' };
        return { text: `我运行 \`${command}\`。`, tools: [{ name: 'run_command', args }] };
      }
      return { text: `${hasFailed(output) ? '命令没有成功' : '命令已完成'}，输出是：${quote(output)}` };
    },
  },
  ...VIEW_SCENES,
  ...EXPERT_SCENES,
  {
    trigger: '慢',
    shows: '用一分钟才说完的回答',
    // Each line is exactly 8 characters with its line break, because padStart widens the numbers
    // below 10. One piece is therefore one line, and 60 lines take about a minute.
    play: () => ({
      thinking: '这件事不着急。',
      text: Array.from({ length: 60 }, (_, index) => `第 ${String(index + 1).padStart(2)} 秒。\n`).join(''),
      pace: { characters: 8, piecesPerSecond: 1 },
    }),
  },
];

/**
 * Built from SCENES at load, so a new scene lists itself through its trigger and shows texts.
 */
const SCENE_LIST = `
### 可以试的场景

问题里带上这些词，内置模型就演示对应的场景：

${SCENES.map(({ trigger, shows }) => `- \`${trigger}\`：${shows}`).join('\n')}

助手自己还认这些词，前后要有空格：${FAULT_WORDS.map((word) => `\`${word}\``).join('、')}。
`;

/**
 * A first answer is longer because of the scene list, so it streams at 2000 characters a second.
 * Later answers set no pace and use the default.
 */
const DEFAULT_SCENE: Pick<Scene, 'play'> = {
  play: ({ question, earlier }) => ({
    thinking: `用户问的是「${question.trim().slice(0, 40)}」。先给结论，再列步骤，最后估算用时。`,
    // Only the first answer of a conversation lists the scenes.
    text: markdownAnswer(question, earlier) + (earlier ? '' : SCENE_LIST),
    ...(!earlier && { pace: { characters: 10, piecesPerSecond: 200 } }),
  }),
};

export function playScene(turn: SceneTurn, canUseTools: boolean): SceneAnswer {
  // A request without tools isn't a turn, even if it quotes a trigger word.
  const find = (cue: string) => SCENES.find(({ trigger }) => cue.includes(trigger));
  // Attached skills or connectors stand in for a trigger word when the question has none, skills
  // first. With neither, the empty string contains no trigger and the default scene plays. A
  // trigger in the question itself takes precedence over both.
  const picked = (turn.skills?.length && '用技能') || (turn.connectors?.length && '用连接器') || '';
  const scene = canUseTools ? (find(turn.question) ?? find(picked)) : undefined;
  return (scene ?? DEFAULT_SCENE).play(turn);
}

/*
 * Plays a scripted agent that tries out a connector in up to three turns, told apart by the
 * results so far: load the skill, run one command, show its output.
 */
import type { Scene } from './scene.ts';

/** The skills that aren't named like their command. */
const SKILL_OF: Partial<Record<string, string>> = { gh: 'github-cli', 'ovq-cli': 'ovq-build' };

export const CONNECTOR_SCENE: Scene = {
  trigger: '用连接器',
  shows: '读出所选连接器的技能，再运行反引号里的命令，没有就运行技能里的示例',
  play({ question, connectors = [], results: [instructions, output] }) {
    const written = /`([^`]+)`/.exec(question)?.[1];
    const command = connectors[0] ?? /znw-[\w-]+/.exec(question)?.[0];
    if (!command) return { text: '请先在输入框里选择一个连接器。' };
    if (instructions === undefined) {
      const ownName = SKILL_OF[command] ?? command;
      // For example, znw-mail becomes connector-mail-usage.
      const name = command.startsWith('znw-') ? `connector-${command.slice('znw-'.length)}-usage` : ownName;
      return { text: '我先看看这个连接器的用法。', tools: [{ name: 'use_skill', args: { name } }] };
    }
    // A fence of four backticks stays intact when the output itself contains one of three.
    if (output !== undefined)
      return { text: `连接器返回：\n\n\`\`\`\`text\n${output.slice(0, 2000).trimEnd()}\n\`\`\`\`\n` };
    // A command written in the question wins over the skill's example, and --help is the last
    // resort.
    const line = written ?? /^Example: (.+)$/m.exec(instructions)?.[1] ?? `${command} --help`;
    return { tools: [{ name: 'run_command', args: { command: line } }] };
  },
};

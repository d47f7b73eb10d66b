/*
 * Uploads one file in two tool calls: the first loads the skill's instructions, the second runs
 * the script in the folder they name. Which result is still undefined decides the step.
 */
import type { Scene } from './scene.ts';

export const DRIVE_SCENE: Scene = {
  trigger: '存到云空间',
  shows: '读出云空间技能，用其中的命令上传反引号里的文件',
  play({ question, results: [instructions, output] }) {
    const path = /`([^`"]+)`/.exec(question)?.[1];
    if (!path) return { text: '请把文件的路径写在反引号里。' };
    if (instructions === undefined) return { tools: [{ name: 'use_skill', args: { name: 'cloud-drive' } }] };
    if (output === undefined) {
      const folder = /^Skill folder: (.+)$/m.exec(instructions)?.[1];
      const command = `node "${folder}/scripts/drive-cli.mjs" upload --localPath "${path}"`;
      return { tools: [{ name: 'run_command', args: { command } }] };
    }
    return { text: output.includes('"fileId"') ? '文件已经存到云空间。' : `没有存成：${output}` };
  },
};

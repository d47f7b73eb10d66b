/*
 * Checks which of the files found in a folder are attributed to the commands of a turn. Each case
 * supplies the answer text and the files with their creation times. The turn around them is fixed:
 * a question at 100 with a photo attached, and an answer at 200 that writes a script and runs it.
 */
import { expect, test } from 'vitest';
import type { ChatMessage } from '#shared/chat/chat';
import { filesOfCommands } from './writing-steps.ts';

const message = (role: ChatMessage['role'], createdAt: number, blocks: ChatMessage['blocks']): ChatMessage => ({
  id: role,
  conversationId: 'c',
  role,
  blocks,
  createdAt,
});

function filesOf(answer: string, files: Record<string, number>, isProject: boolean): string[] {
  const photo = { type: 'file' as const, name: '照片.jpg', url: '/w/照片.jpg' };
  const user = message('user', 100, [photo, { type: 'text', text: '做一张表' }]);
  const response = message('assistant', 200, [
    { type: 'tool_use', toolName: 'write_file', toolInput: { path: '/w/make.py', content: '' } },
    { type: 'tool_use', toolName: 'run_command', toolInput: { command: 'python make.py' } },
    { type: 'text', text: answer },
  ]);
  const found = Object.entries(files).map(([name, createdAt]) => ({ path: `/w/${name}`, createdAt }));
  const made = filesOfCommands({ id: 't', user, responses: [response] }, undefined, found, isProject);
  return made.map(({ path }) => path.slice(3));
}

/**
 * All 30 parts are created within the turn, so their time alone cannot exclude them. Only the file
 * that the answer names is expected.
 */
const parts = Object.fromEntries(Array.from({ length: 30 }, (_, index) => [`部件${index}.js`, 150]));

// Times 99 and 201 lie just outside the turn. In a project a matching time is not enough either,
// and the answer has to name the file.
test.each([
  ['in its own folder', '完成', { '销售.xlsx': 150, '图.png': 160 }, false, ['销售.xlsx', '图.png']],
  ['not those of other turns', '完成', { '早.xlsx': 99, '晚.xlsx': 201 }, false, []],
  ['not what the user has sent from the phone', '完成', { '照片.jpg': 101, '照片2.jpg': 150 }, false, ['照片2.jpg']],
  ['not what the agent has written with another tool', '完成', { 'make.py': 120 }, false, []],
  [
    'in a project, where others write too',
    '见 **销售.xlsx**',
    { '销售.xlsx': 150, '别人.xlsx': 150 },
    true,
    ['销售.xlsx'],
  ],
  ['beside an installation', '见 销售.xlsx', { ...parts, '销售.xlsx': 150 }, false, ['销售.xlsx']],
])('the files that commands have made: %s', (_, answer, files, isProject, expected) => {
  expect(filesOf(answer, files as Record<string, number>, isProject)).toEqual(expected);
});

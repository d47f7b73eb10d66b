/*
 * Checks which header and line a picked connector gets, and that the instruction can be stripped
 * from the text again.
 */
import { expect, test } from 'vitest';
import { buildAgentInput, restoreVisibleUserText, withConnectorInstruction } from '../chat/user-context.ts';
import { buildConnectorInstruction } from './instruction.ts';

const signed = { id: 'telvo', name: '甲', skillName: 'znw-telvo' };

test('only a built-in connector takes its brief, and the chat never shows the instruction', () => {
  // A blank id counts as no pick.
  expect(buildConnectorInstruction([{ ...signed, id: ' ' }])).toBe('');
  const [header, line] = buildConnectorInstruction([signed]).split('\n\n');
  expect(header).toContain('connector-<id>-*/SKILL.md');
  expect(line).toBe('■ 甲（CLI 命令：znw-telvo）：用法见对应技能 SKILL.md。');

  // One unsigned command among the picks is enough to replace the header for all of them.
  const mixed = buildConnectorInstruction([signed, { ...signed, skillName: 'telvocli' }]);
  expect(mixed).toContain('■ Telvo CLI（');
  expect(mixed).not.toContain(header);
  expect(restoreVisibleUserText(withConnectorInstruction(buildAgentInput('你好'), mixed))).toBe('你好');
});

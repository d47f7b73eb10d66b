import { expect, test } from 'vitest';
import type { ChatBlock } from '#shared/chat/chat';
import { headingOf } from './undrawn-question.ts';

const file: ChatBlock = { type: 'file', name: '报价.xlsx' };
const text = (content: string): ChatBlock => ({ type: 'text', text: content });

test.each([
  [[file, text('\n'), text('核对报价.xlsx')], '核对报价.xlsx'],
  [[file], '报价.xlsx'],
  [[text('汇总新文件 [zarn:everyday]')], '汇总新文件'],
  [[text('整段粘贴的合同'.repeat(1_000_000))], '整段粘贴的合同'.repeat(15).slice(0, 100)],
  [[], undefined],
])('a screen reader finds the question of a turn that is not drawn, case %#', (blocks, heading) => {
  expect(headingOf(blocks)?.['aria-label']).toBe(heading);
});

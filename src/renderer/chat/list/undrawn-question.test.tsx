import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test } from 'vitest';
import type { ChatBlock } from '#shared/chat/chat';
import { UndrawnQuestion } from './undrawn-question.tsx';

const file: ChatBlock = { type: 'file', name: '报价.xlsx' };
const text = (content: string): ChatBlock => ({ type: 'text', text: content });

test.each([
  [[file, text('\n'), text('核对报价.xlsx')], '核对报价.xlsx'],
  [[file], '报价.xlsx'],
  [[text('汇总新文件 [zarn:everyday]')], '汇总新文件'],
  [[text('整段粘贴的合同'.repeat(1_000_000))], '整段粘贴的合同'.repeat(15).slice(0, 100)],
  [[], ''],
])('a screen reader finds the question of a turn that is not drawn, case %#', (blocks, heading) => {
  const markup = renderToStaticMarkup(<UndrawnQuestion blocks={blocks} />);
  expect(markup).toBe(heading && `<h3 class="visually-hidden" aria-label="${heading}"></h3>`);
});

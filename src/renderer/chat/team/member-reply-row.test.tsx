import { renderToStaticMarkup } from 'react-dom/server';
import { afterAll, expect, test, vi } from 'vitest';
import { stubPage } from '../../store/testing/stub-page.ts';

afterAll(() => void vi.unstubAllGlobals());

test("a member's folded reply is shown without Markdown marks", async () => {
  stubPage();
  const { MemberReplyRow } = await import('./member-reply-row.tsx');
  const text = '## 结果\n文件 **组员的稿子.md** 已经写好';
  const shown = renderToStaticMarkup(<MemberReplyRow text={text} memberId="writer" name="撰稿人" />);
  expect(shown).toContain('结果 文件 组员的稿子.md 已经写好');
});

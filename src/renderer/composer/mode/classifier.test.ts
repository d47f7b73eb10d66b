import { expect, it } from 'vitest';
import { routeAutoMode } from './classifier.ts';

it.each([
  ['  ', 'devu', 'no_hit'],
  ['昨天那些照片放在哪里了', 'devu', 'no_hit'],
  ['写个脚本吧', 'devu', 'no_hit'],
  ['帮我写一个清理日志的脚本', 'code', 'dual_ambig'],
  ['帮我写一份本周的周报', 'devu', 'office_hold'],
  ['用 Python 读取 Excel', 'code', 'strong'],
  ['把这个海报放进 PPT 里', 'devu', 'conflict_hold'],
  ['帮我写一个短视频脚本', 'design', 'strong'],
  ['帮我写出这家公司的股票代码', 'devu', 'no_hit'],
])('routes "%s" to %s', (prompt, mode, reason) => {
  expect(routeAutoMode(prompt)).toMatchObject({ mode, decision: { reason } });
});

it('keeps the mode that the user chose', () => {
  expect(routeAutoMode('用 Python 写爬虫', 'design')).toMatchObject({ mode: 'design', decision: { reason: 'manual' } });
});

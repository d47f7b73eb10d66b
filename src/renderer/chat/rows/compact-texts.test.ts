import { expect, test } from 'vitest';
import { compactSummary, compactTooltip } from './compact-texts.ts';

test('shows only the compaction stats that are available', () => {
  expect(compactSummary({ beforeTokens: 128_000, afterTokens: 900 })).toBe('⬥ 此处上下文已压缩 · 128K → 900');
  expect(compactSummary({ beforeTokens: 128_000 })).toBe('⬥ 此处上下文已压缩');
  expect(compactTooltip({ beforeTokens: 2, afterTokens: 1, savedPercent: 50, durationMs: 1234, processor: 'x' })).toBe(
    '压缩前后：2 → 1 tokens；节省 50%；耗时 1.2s；处理器：x',
  );
  expect(compactTooltip({ beforeTokens: 2 })).toBeUndefined();
});

import type { CompactStats } from '#shared/chat/chat';

export function compactSummary({ beforeTokens, afterTokens }: CompactStats = {}): string {
  const text = '⬥ 此处上下文已压缩';
  if (beforeTokens === undefined || afterTokens === undefined) return text;
  return `${text} · ${fmtTokens(beforeTokens)} → ${fmtTokens(afterTokens)}`;
}

export function compactTooltip(stats: CompactStats = {}): string | undefined {
  const { beforeTokens, afterTokens, savedPercent, contextPercent, durationMs, processor } = stats;
  const parts = [
    beforeTokens !== undefined && afterTokens !== undefined && `压缩前后：${beforeTokens} → ${afterTokens} tokens`,
    savedPercent !== undefined && `节省 ${savedPercent}%`,
    contextPercent !== undefined && `压缩后占用上下文 ${contextPercent}%`,
    durationMs !== undefined && `耗时 ${(durationMs / 1000).toFixed(1)}s`,
    processor && `处理器：${processor}`,
  ].filter(Boolean);
  return parts.join('；') || undefined;
}

function fmtTokens(count: number): string {
  return count < 1000 ? String(count) : `${(count / 1000).toFixed(1).replace(/\.0$/, '')}K`;
}

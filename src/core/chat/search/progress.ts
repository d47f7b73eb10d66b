import type { ChatSearchHit, ChatSearchProgress } from '#shared/chat/search';

const PROGRESS_FLUSH_HITS = 200;
const PROGRESS_FLUSH_MS = 150;

type Batch = Pick<ChatSearchProgress, 'hits' | 'scannedConversations' | 'foundHits'>;

/** Batches a scan's progress, so that a large scan sends few bridge messages. */
export function createProgressBuffer(send: (batch: Batch) => void) {
  let pending: ChatSearchHit[] = [];
  let scanned = 0;
  let found = 0;
  let flushed = { scanned: 0, at: -Infinity };
  let timer: NodeJS.Timeout | undefined;

  function stop(): void {
    clearTimeout(timer);
    timer = undefined;
  }

  function flush(foundHits = found): void {
    stop();
    if (scanned === flushed.scanned) return;
    const hits = pending;
    pending = [];
    flushed = { scanned, at: performance.now() };
    send({ hits, scannedConversations: scanned, foundHits });
  }

  return {
    flush,
    stop,
    /** Call once for each scanned conversation. */
    add(hits: ChatSearchHit[]): void {
      scanned += 1;
      found += hits.length;
      for (const hit of hits) pending.push(hit);
      if (pending.length >= PROGRESS_FLUSH_HITS || performance.now() - flushed.at >= PROGRESS_FLUSH_MS) flush();
      else timer ??= setTimeout(flush, PROGRESS_FLUSH_MS);
    },
  };
}

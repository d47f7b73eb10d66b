/*
 * Loads the records page by page into a dialog. The pages are kept as they came, because their
 * count gives the next page number and joinRecordPages compares the totals of neighbours to drop
 * repeats. The button for more is disabled during a request, so the same page isn't fetched and
 * appended twice.
 */
import { useEffect, useEffectEvent, useState } from 'react';
import type { OrderRecordsPage } from '#shared/account/billing';
import { zarn } from '../bridge/zarn.ts';
import { Button } from '../ui/button.tsx';
import { CloseButton } from '../ui/close-button.tsx';
import { ModalShell } from '../ui/modal-shell.tsx';
import { OrderRecordList } from './order-record-row.tsx';
import { joinRecordPages } from './record-pages.ts';
import styles from './order-records.module.css';

const PAGE_SIZE = 50;

/** All point credits and charges, newest first. */
export function OrderRecordsModal({ source, onClose }: { source: string; onClose(): void }) {
  const [pages, setPages] = useState<OrderRecordsPage[]>([]);
  const [status, setStatus] = useState<'loading' | 'loaded' | 'failed'>('loading');
  const records = joinRecordPages(pages);
  const total = pages.at(-1)?.total ?? 0;
  // Counts records before repeats are dropped, as total has to be compared with what was read. If
  // one record is added between two full pages, 100 are received but 99 listed; with a total of
  // 101, one more page completes the list.
  const received = pages.reduce((sum, page) => sum + page.records.length, 0);
  // An empty page ends the paging even if total promises more.
  const hasMore = total > received && pages.at(-1)?.records.length !== 0;
  const loading = status === 'loading';

  function loadNextPage() {
    zarn.billing.getOrderRecords(pages.length + 1, PAGE_SIZE, source).then(
      (page) => {
        setPages([...pages, page]);
        setStatus('loaded');
      },
      () => setStatus('failed'),
    );
  }
  // loadNextPage is a new function on each render. As a dependency of the effect it would send
  // another request after each page; the effect event keeps it to the mount.
  const loadFirstPage = useEffectEvent(loadNextPage);
  useEffect(() => loadFirstPage(), []);

  function loadMore() {
    setStatus('loading');
    loadNextPage();
  }

  return (
    <ModalShell width={560} label="点数明细" onClose={onClose}>
      <h2 className={styles.title}>点数明细</h2>
      <CloseButton onClose={onClose} />
      <div className={styles.body} role="group" aria-label="明细列表" tabIndex={0}>
        {loading && pages.length === 0 && <p className={styles.state}>加载中…</p>}
        {status === 'loaded' && records.length === 0 && <p className={styles.state}>暂无明细</p>}
        {hasMore && (
          <p className={styles.count}>
            共 {total} 条，已加载 {records.length} 条
          </p>
        )}
        <OrderRecordList records={records} compact />
        {status === 'failed' && <RecordsFailure />}
        {hasMore && (
          <Button className={styles.more} disabled={loading} onClick={loadMore}>
            {loading ? '加载中…' : '加载更多'}
          </Button>
        )}
      </div>
    </ModalShell>
  );
}

export function RecordsFailure() {
  return (
    <p className={styles.failure} role="alert">
      点数明细加载失败，请稍后再看
    </p>
  );
}

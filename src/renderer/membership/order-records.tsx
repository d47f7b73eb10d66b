/*
 * Shows the account's newest records and opens the full list in a dialog. The fetch function and
 * balanceAtLoad live at module level and outlast the component, so a remount with the same balance
 * can be served from the cache, while a changed balance forces a new request.
 */
import { useEffect, useState } from 'react';
import type { OrderRecordsPage } from '#shared/account/billing';
import { zarn } from '../bridge/zarn.ts';
import { useAuthStore } from '../store/index.ts';
import { OrderRecordList } from './order-record-row.tsx';
import { OrderRecordsModal, RecordsFailure } from './order-records-modal.tsx';
import { createRecentRecords } from './recent-records.ts';
import styles from './order-records.module.css';

const fetchRecentOrderRecords = createRecentRecords(zarn.billing.getOrderRecords);

/** The balance at the last load. The cached records are stale once it has changed. */
let balanceAtLoad: number | undefined;

/** The newest point credits and charges, with a way to see all of them. */
export function RecentOrderRecords({ source, balance }: { source: string; balance: number | undefined }) {
  const user = useAuthStore(({ status }) => (status?.phase === 'authenticated' ? status.session.user : undefined));
  const uid = user?.uid ?? user?.unionId;
  // Undefined until the first answer, which is what tells loading from an empty page.
  const [page, setPage] = useState<OrderRecordsPage | 'failed'>();
  const [isModalOpen, setModalOpen] = useState(false);

  useEffect(() => {
    // Cleared on unmount and when the user, source or balance changes, so that a late answer for
    // the old values can't replace the newer one.
    let isCurrent = true;
    const request = fetchRecentOrderRecords(uid, source, balance !== balanceAtLoad);
    // Set without waiting for the answer, so that another run with the same balance doesn't force
    // a second request.
    balanceAtLoad = balance;
    void request.catch(() => 'failed' as const).then((result) => isCurrent && setPage(result));
    return () => {
      isCurrent = false;
    };
  }, [uid, source, balance]);

  return (
    <>
      <div className={styles.heading}>
        <h3>最近明细</h3>
        <button type="button" onClick={() => setModalOpen(true)}>
          查看全部
        </button>
      </div>
      {page === 'failed' ? (
        <RecordsFailure />
      ) : page?.records.length ? (
        <OrderRecordList records={page.records} />
      ) : (
        <p className={styles.state}>{page ? '暂无明细' : '加载中…'}</p>
      )}
      {isModalOpen && <OrderRecordsModal source={source} onClose={() => setModalOpen(false)} />}
    </>
  );
}

import { useEffect, useState } from 'react';
import type { OrderRecord } from '#shared/account/billing';
import { restoreVisibleUserText } from '#shared/chat/user-context';
import { errorMessage } from '#shared/lib/errors';
import { zarn } from '../bridge/zarn.ts';
import { Button } from '../ui/button.tsx';
import { Spinner } from '../ui/spinner.tsx';
import styles from './membership-modal.module.css';

const PAGE_SIZE = 20;

interface LoadResult {
  /** The request that produced this result. */
  request?: object;
  records: OrderRecord[];
  total?: number;
  failure?: string;
}

/** The history of point credits and charges, newest first. */
export function OrderRecords() {
  const [request, setRequest] = useState({ pageNo: 1 });
  const [{ request: settledRequest, records, total, failure }, setResult] = useState<LoadResult>({ records: [] });
  const isLoading = settledRequest !== request;

  useEffect(() => {
    const { pageNo } = request;
    zarn.billing.getOrderRecords(pageNo, PAGE_SIZE, 'membership').then(
      (page) =>
        setResult((known) => ({
          request,
          records: [...known.records.slice(0, (pageNo - 1) * PAGE_SIZE), ...page.records],
          total: page.total,
        })),
      (error: unknown) => setResult((known) => ({ ...known, request, failure: errorMessage(error) || '查询明细失败' })),
    );
  }, [request]);

  return (
    <div className={styles.records}>
      {records.map((record, index) => (
        <OrderRecordRow key={record.bizId ?? index} record={record} />
      ))}
      {total === 0 && <p className={styles.state}>暂无明细</p>}
      {isLoading && (
        <p className={styles.state} role="status">
          <Spinner /> 加载中…
        </p>
      )}
      {!isLoading && failure && (
        <p className={styles.failure} role="alert" title={failure}>
          点数明细加载失败
        </p>
      )}
      {!isLoading && (failure || records.length < (total ?? 0)) && (
        <Button
          className={styles.more}
          onClick={() => setRequest({ pageNo: Math.floor(records.length / PAGE_SIZE) + 1 })}
        >
          {failure ? '重试' : '加载更多'}
        </Button>
      )}
    </div>
  );
}

function OrderRecordRow({ record }: { record: OrderRecord }) {
  const { bizTitle = '', bizDescription = '', createTime = '', change } = record;
  const detail = [createTime, restoreVisibleUserText(bizDescription)].filter(Boolean).join(' ');
  return (
    <div className={styles.record}>
      <div className={styles.what}>
        {restoreVisibleUserText(bizTitle) || '其他'}
        <small title={detail}>{detail}</small>
      </div>
      <span>{change}</span>
    </div>
  );
}

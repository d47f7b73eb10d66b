/*
 * Draws order records as a list of rows with an icon, texts and the signed change. The wording
 * comes from recordTexts; the rest is read off the record itself, where 云 in subType selects the
 * cloud icon and a leading minus sign in change selects the style for charges.
 */
import { Cloud, Monitor } from 'lucide-react';
import type { OrderRecord } from '#shared/account/billing';
import { recordTexts } from './record-texts.ts';
import styles from './order-records.module.css';

export function OrderRecordList({ records, compact = false }: { records: OrderRecord[]; compact?: boolean }) {
  return (
    <ul className={compact ? styles.compact : undefined}>
      {/* Several records can belong to one business id. */}
      {records.map((record, index) => (
        <OrderRecordRow key={`${record.bizId}:${index}`} record={record} />
      ))}
    </ul>
  );
}

function OrderRecordRow({ record }: { record: OrderRecord }) {
  const { title, detail } = recordTexts(record);
  // The defaults let a record without these fields render with the monitor icon and a blank
  // amount.
  const { change = '', subType = '' } = record;
  return (
    <li className={styles.record}>
      {subType.includes('云') ? <Cloud role="img" aria-label="云端" /> : <Monitor role="img" aria-label="本地" />}
      <div className={styles.what}>
        {title}
        {detail && <small title={detail}>{detail}</small>}
      </div>
      <span className={change.startsWith('-') ? styles.minus : undefined}>{change}</span>
    </li>
  );
}

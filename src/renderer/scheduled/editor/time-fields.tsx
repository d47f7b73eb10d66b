import { clockText } from '#shared/cron/run-texts';
import { twoDigits } from '#shared/lib/format-time';
import { TextField } from '../../ui/text-field.tsx';
import { WEEKDAY_LABELS } from '../describe-schedule.ts';
import { FieldSelect } from './field-select.tsx';
import { parseHm } from './schedule-form.ts';
import styles from './editor.module.css';

const numberOptions = (length: number) => Array.from({ length }, (_, value) => ({ value, label: twoDigits(value) }));

const NO_HOUR = -1;
const HOUR_OPTIONS = numberOptions(24);
const MINUTE_OPTIONS = numberOptions(60);
const HOUR_OPTIONS_WITH_NONE = [{ value: NO_HOUR, label: '不限' }, ...HOUR_OPTIONS];
const WEEKDAY_CHIP_ORDER = [1, 2, 3, 4, 5, 6, 0];

interface TextValue {
  value: string;
  onChange(value: string): void;
}

export function TimeSelect({ value, onChange }: TextValue) {
  const { hour, minute } = parseHm(value) ?? { hour: 0, minute: 0 };
  return (
    <>
      <FieldSelect
        label="小时"
        width={72}
        options={HOUR_OPTIONS}
        value={hour}
        onChange={(picked) => onChange(clockText(picked, minute))}
      />
      :
      <FieldSelect
        label="分钟"
        width={72}
        options={MINUTE_OPTIONS}
        value={minute}
        onChange={(picked) => onChange(clockText(hour, picked))}
      />
    </>
  );
}

/** A whole hour, or none. */
export function OptionalTimeSelect({ value, emptyLabel, onChange }: TextValue & { emptyLabel: string }) {
  const time = parseHm(value);
  return (
    <>
      <FieldSelect
        label={emptyLabel}
        width={time ? 72 : 112}
        options={HOUR_OPTIONS_WITH_NONE}
        value={time?.hour ?? NO_HOUR}
        displayLabel={time ? undefined : emptyLabel}
        onChange={(hour) => onChange(hour === NO_HOUR ? '' : clockText(hour, 0))}
      />
      {time && (
        <>
          :<span className={styles.fixedMinute}>00</span>
        </>
      )}
    </>
  );
}

export function WeekdayChips({ selected, onChange }: { selected: number[]; onChange(weekdays: number[]): void }) {
  const toggle = (day: number) =>
    onChange(
      selected.includes(day) ? selected.filter((each) => each !== day) : [...selected, day].sort((a, b) => a - b),
    );
  return (
    <div className={styles.row} role="group" aria-label="重复">
      {WEEKDAY_CHIP_ORDER.map((day) => (
        <button
          key={day}
          type="button"
          className={styles.chip}
          aria-pressed={selected.includes(day)}
          onClick={() => toggle(day)}
        >
          {WEEKDAY_LABELS[day]}
        </button>
      ))}
    </div>
  );
}

export function NativeDateInput({ value, onChange }: TextValue) {
  function openPicker(input: HTMLInputElement): void {
    try {
      input.showPicker();
    } catch {
      // The date can still be typed.
    }
  }
  return (
    <TextField
      type="date"
      // The browser looks for the language before the field is in the page.
      lang={document.documentElement.lang}
      aria-label="日期"
      style={{ width: 148 }}
      value={value}
      onClick={({ currentTarget }) => openPicker(currentTarget)}
      onChange={({ target }) => onChange(target.value)}
    />
  );
}

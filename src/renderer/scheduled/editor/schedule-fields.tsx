/*
 * Renders the inputs for a task's schedule. The form is owned by the parent: each input sends a
 * whole new form through `onChange`, and the next render shows it. Only the typed interval is also
 * held locally, because its text can't always be recovered from the number. What the form still
 * lacks is worked out on each render and shown below the inputs.
 */
import { useState } from 'react';
import { Choice } from '../../ui/choice.tsx';
import { TextField } from '../../ui/text-field.tsx';
import { FieldSelect } from './field-select.tsx';
import { missingInput } from './schedule-checks.ts';
import { type Flavour, type IntervalForm, type ScheduleForm, switchKind, weekdaysFrom } from './schedule-form.ts';
import { NativeDateInput, OptionalTimeSelect, TimeSelect, WeekdayChips } from './time-fields.tsx';
import styles from './editor.module.css';

/**
 * Covers fewer kinds than `ScheduleForm` has. For a weekly, monthly or cron form the lookup below
 * finds no match, so no choice is marked until the user picks one.
 */
const KINDS = [
  { value: 'daily', label: '按时间' },
  { value: 'interval', label: '按间隔' },
  { value: 'once', label: '单次' },
] as const;

const UNITS = [
  { value: 'minutes', label: '分钟' },
  { value: 'hours', label: '小时' },
] as const;

interface FieldsProps<Form> {
  form: Form;
  flavour: Flavour;
  onChange(form: ScheduleForm): void;
}

export function ScheduleFields({ form, flavour, onChange }: FieldsProps<ScheduleForm>) {
  const missing = missingInput(form);
  // `at` is a date and a time joined by "T", and each input replaces its own half. A cleared date
  // leaves "T09:00", which is not a valid instant, so `missingInput` asks for the date.
  const [date = '', time = ''] = form.kind === 'once' ? form.at.split('T') : [];

  return (
    <>
      <div>
        <Choice
          label="频率类型"
          options={KINDS}
          value={KINDS.find(({ value }) => value === form.kind)?.value}
          onChange={(kind) => onChange(switchKind(form, kind, flavour))}
        />
      </div>
      {form.kind === 'daily' && (
        <div className={styles.row}>
          <TimeSelect value={form.time} onChange={(picked) => onChange({ ...form, time: picked })} />
        </div>
      )}
      {form.kind === 'interval' && <IntervalFields form={form} flavour={flavour} onChange={onChange} />}
      {form.kind === 'once' && (
        <div className={styles.row}>
          <NativeDateInput value={date} onChange={(picked) => onChange({ ...form, at: `${picked}T${time}` })} />
          <TimeSelect value={time} onChange={(picked) => onChange({ ...form, at: `${date}T${picked}` })} />
        </div>
      )}
      {(form.kind === 'daily' || form.kind === 'interval') && (
        <WeekdayChips selected={weekdaysFrom(form)} onChange={(weekdays) => onChange({ ...form, weekdays })} />
      )}
      {missing && (
        <p className={styles.problem} role="status">
          {missing}
        </p>
      )}
    </>
  );
}

/**
 * Mounted only while the kind is `interval`, so coming back from another kind starts again from
 * the form's value. The hours of the day are offered to cloud tasks alone.
 */
function IntervalFields({ form, flavour, onChange }: FieldsProps<IntervalForm>) {
  const { value, unit, windowStart = '', windowEnd = '' } = form;
  // Kept as typed: a field that drops the point turns 1.5 hours into 15.
  const [text, setText] = useState(Number.isNaN(value) ? '' : String(value));

  // NFKC turns full-width digits into plain ones, so "１５" counts as 15. An empty field must become
  // NaN, as `Number('')` would give 0. 1.5 goes into the form as it is, and `missingInput` then
  // asks for a whole number.
  function changeValue(typed: string): void {
    setText(typed);
    onChange({ ...form, value: Number(typed.normalize('NFKC').trim() || NaN) });
  }

  return (
    <>
      <div className={styles.row}>
        每
        <TextField
          aria-label="间隔"
          inputMode="numeric"
          maxLength={4}
          style={{ width: 72 }}
          value={text}
          onChange={({ target }) => changeValue(target.value)}
        />
        <FieldSelect
          label="单位"
          options={UNITS}
          value={unit}
          onChange={(picked) => onChange({ ...form, unit: picked })}
        />
      </div>
      {flavour === 'cloud' && (
        <div className={styles.row}>
          <OptionalTimeSelect
            emptyLabel="开始时间"
            value={windowStart}
            onChange={(picked) => onChange({ ...form, windowStart: picked })}
          />
          至
          <OptionalTimeSelect
            emptyLabel="结束时间"
            value={windowEnd}
            onChange={(picked) => onChange({ ...form, windowEnd: picked })}
          />
        </div>
      )}
    </>
  );
}

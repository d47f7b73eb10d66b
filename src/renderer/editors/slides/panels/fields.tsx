/*
 * Supplies the form controls that the slide panels are built from. The parent owns each value: a
 * control shows `value` and reports a change through `onChange`, already converted from what the
 * input holds. Only the number field has state of its own, for text that isn't a valid value yet.
 */
import { AlignCenter, AlignLeft, AlignRight } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { cssColorToHex, isNoFill } from '#shared/slides/colors';
import { Button } from '../../../ui/button.tsx';
import { IconButton } from '../../../ui/icon-button.tsx';
import { roundTo } from '../convert/css-units.ts';
import { installedFonts } from './fonts.ts';
import styles from './panels.module.css';

/**
 * A control reports the same type that it is given, so a parent can store the result as it is.
 */
interface FieldProps<Value> {
  label: string;
  value: Value;
  onChange(value: Value): void;
}

export const Fields = ({ children }: { children: ReactNode }) => <div className={styles.fields}>{children}</div>;
export const Buttons = ({ children }: { children: ReactNode }) => <div className={styles.buttons}>{children}</div>;
export const Note = ({ children }: { children: ReactNode }) => <p className={styles.note}>{children}</p>;

export function Heading({ text, children }: { text: string; children?: ReactNode }) {
  return (
    <div className={styles.heading}>
      <span>{text}</span>
      {children}
    </div>
  );
}

/**
 * The control sits inside the label, which ties the two together without an id.
 */
export function Field({ label, children }: { label: string; children: ReactNode }) {
  return (
    <label className={styles.field}>
      <span>{label}</span>
      {children}
    </label>
  );
}

export function NumberField(props: FieldProps<number> & { min?: number; max?: number; step?: number }) {
  const { label, value, onChange, min = -5000, max = 5000, step = 1 } = props;
  // What is being typed may be incomplete or out of range.
  const [draft, setDraft] = useState<string>();
  return (
    <Field label={label}>
      <input
        type="number"
        {...{ min, max, step }}
        value={draft ?? roundTo(value, 1)}
        onBlur={() => setDraft(undefined)}
        onChange={({ target }) => {
          setDraft(target.value);
          // Only a number in range is reported; an empty field gives NaN, which fails both
          // comparisons. With a maximum of 60, typing 75 reports 7 and then nothing more, and on
          // leaving the field the draft is dropped and the stored value returns.
          if (target.valueAsNumber >= min && target.valueAsNumber <= max) onChange(target.valueAsNumber);
        }}
      />
    </Field>
  );
}

/**
 * A colour input takes only the form `#rrggbb`, so other notations are converted for display. The
 * stored value stays as it was until the user picks a colour.
 */
export function ColorField({ label, value, onChange }: FieldProps<string>) {
  // The browser reports only a colour that differs from the one shown, so without a fill that can't be plain white.
  const hex = `#${cssColorToHex(value, 'FEFEFE').toLowerCase()}`;
  return (
    <Field label={label}>
      <input type="color" value={hex} onChange={({ target }) => onChange(target.value)} />
    </Field>
  );
}

/** A colour that can also be removed. */
export function FillField({ onClear, ...props }: FieldProps<string> & { onClear(): void }) {
  // The button stands outside the label that `ColorField` brings along, so clicking it doesn't
  // open the colour picker.
  return (
    <div className={styles.field}>
      <ColorField {...props} />
      <Button small aria-label={`无${props.label}`} aria-pressed={isNoFill(props.value)} onClick={onClear}>
        无
      </Button>
    </div>
  );
}

export function CheckField({ label, value, onChange }: FieldProps<boolean>) {
  return (
    <Field label={label}>
      <input type="checkbox" checked={value} onChange={({ target }) => onChange(target.checked)} />
    </Field>
  );
}

/** `options` are labels by value. */
export function SelectField<Value extends string>(props: FieldProps<Value> & { options: Record<string, string> }) {
  // A value that isn't among the options gets an entry of its own; otherwise the browser would
  // show a choice that isn't the stored one. The cast holds if the keys of `options` are valid
  // values.
  const { label, value, onChange, options } = props;
  return (
    <Field label={label}>
      <select aria-label={label} value={value} onChange={({ target }) => onChange(target.value as Value)}>
        {!Object.hasOwn(options, value) && <option value={value}>其他</option>}
        {Object.entries(options).map(([key, text]) => (
          <option key={key} value={key}>
            {text}
          </option>
        ))}
      </select>
    </Field>
  );
}

export function FontField(props: Omit<FieldProps<string>, 'label'>) {
  // The current font comes first, so it is listed even if it isn't installed. If it is also among
  // the installed ones, the repeated key merges into one entry.
  const options = Object.fromEntries([props.value, ...installedFonts()].map((font) => [font, font]));
  return <SelectField label="字体" options={options} {...props} />;
}

const ALIGNMENTS = [
  ['left', '左对齐', AlignLeft],
  ['center', '居中', AlignCenter],
  ['right', '右对齐', AlignRight],
] as const;

export function AlignButtons({ value, onChange }: Omit<FieldProps<string>, 'label'>) {
  // Returns bare buttons, to be laid out by the parent. With a value outside the three, such as
  // `justify`, none appears pressed.
  return ALIGNMENTS.map(([align, label, icon]) => (
    <IconButton key={align} icon={icon} label={label} aria-pressed={value === align} onClick={() => onChange(align)} />
  ));
}

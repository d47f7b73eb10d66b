import { Search, X } from 'lucide-react';
import type { InputHTMLAttributes } from 'react';
import { IconButton } from '../icon-button.tsx';
import { TextField } from '../text-field.tsx';
import styles from './search-field.module.css';

interface SearchFieldProps extends Omit<InputHTMLAttributes<HTMLInputElement>, 'onChange'> {
  /** Also the accessible name. */
  placeholder: string;
  value: string;
  onChange(value: string): void;
}

export function SearchField({ onChange, ...props }: SearchFieldProps) {
  return (
    <div className={styles.search}>
      <Search aria-hidden />
      <TextField
        role="searchbox"
        aria-label={props.placeholder}
        {...props}
        onChange={(e) => onChange(e.target.value)}
      />
      {props.value && <IconButton icon={X} label="清空" onClick={() => onChange('')} />}
    </div>
  );
}

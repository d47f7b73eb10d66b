/*
 * Lets the user edit a list of domains or a list of folder paths. Each of the two exported editors
 * keeps the typed text in its own state, checks it on Enter or on a button, and hands the parent a
 * new array through onChange; the list itself stays with the parent. Both render the same inner
 * component, which draws the label, the rows with their remove buttons and the field. While the
 * field holds more than spaces, it carries a validity message about the pending entry.
 */
import { X } from 'lucide-react';
import { type KeyboardEvent, useId, useState } from 'react';
import { isAbsoluteSandboxPath, normalizeSandboxPath, readDomains } from '#shared/agent/sandbox';
import { zarn } from '../bridge/zarn.ts';
import { useT } from '../preferences/translate.ts';
import { Button } from '../ui/button.tsx';
import { NoticeModal } from '../ui/notice-modal.tsx';
import { TextField } from '../ui/text-field.tsx';
import styles from './list-editor.module.css';

interface StringListEditorProps {
  title: string;
  description: string;
  placeholder: string;
  items: string[];
  onChange(items: string[]): void;
}

/** Edits a list of domains. */
export function StringListEditor(props: StringListEditorProps) {
  const t = useT();
  const [text, setText] = useState('');

  const [isRefused, setRefused] = useState(false);

  // Refused text stays in the field, so that the user can correct it. Listed domains are dropped
  // first, then the Set removes repeats within the entry: with items [a] and typed domains a, b, b
  // the parent gets [a, b]. If nothing is new, the parent is not called, but the field is still
  // cleared.
  function add() {
    const domains = readDomains(text);
    if (!domains) return setRefused(true);
    const added = domains.filter((domain) => !props.items.includes(domain));
    if (added.length > 0) props.onChange([...props.items, ...new Set(added)]);
    setText('');
  }

  return (
    <ListEditor {...props} text={text} onText={setText} onEnter={add}>
      <Button disabled={!text.trim()} onClick={add}>
        {t('sandbox.add')}
      </Button>
      {isRefused && <NoticeModal text={t('sandbox.domain.refused')} onClose={() => setRefused(false)} />}
    </ListEditor>
  );
}

interface PathListEditorProps {
  title: string;
  description: string;
  paths: string[];
  onChange(paths: string[]): void;
}

export function PathListEditor({ paths, onChange, ...props }: PathListEditorProps) {
  const t = useT();
  const [text, setText] = useState('');
  const [isRefused, setRefused] = useState(false);

  // Takes the path as an argument, because a chosen folder does not pass through the text state.
  function add(typed: string) {
    const path = normalizeSandboxPath(typed);
    // With no path left after normalizing there is nothing to refuse, so no notice appears.
    if (!path) return;
    if (!isAbsoluteSandboxPath(path)) return setRefused(true);
    if (!paths.includes(path)) onChange([...paths, path]);
    setText('');
  }

  async function choose() {
    // A failed call and a missing choice both become an empty string.
    add((await zarn.files.selectDirectory().catch(() => null)) ?? '');
  }

  return (
    <ListEditor
      {...props}
      placeholder={t('sandbox.path.placeholder')}
      items={paths}
      onChange={onChange}
      text={text}
      onText={setText}
      onEnter={() => add(text)}
    >
      <Button onClick={() => void choose()} data-once>
        {t('sandbox.choose')}
      </Button>
      {isRefused && <NoticeModal text={t('sandbox.path.refused')} onClose={() => setRefused(false)} />}
    </ListEditor>
  );
}

interface ListEditorProps extends StringListEditorProps {
  /**
   * The field's text belongs to the outer editor, since its add function must read and clear it.
   */
  text: string;
  onText(text: string): void;
  onEnter(): void;
  children: React.ReactNode;
}

/**
 * Items must be unique: each one is the key of its row, and removing filters by value. Both add
 * functions skip listed entries for this reason.
 */
function ListEditor({
  title,
  description,
  placeholder,
  items,
  onChange,
  text,
  onText,
  onEnter,
  children,
}: ListEditorProps) {
  const t = useT();
  const id = useId();
  function handleKey(event: KeyboardEvent) {
    // During IME composition, Enter only confirms the text.
    if (event.key !== 'Enter' || event.nativeEvent.isComposing) return;
    // Keeps Enter from also submitting a form around the field.
    event.preventDefault();
    onEnter();
  }
  return (
    <div className={styles.editor}>
      <label className={styles.label} htmlFor={id}>
        {title}
        <small>{description}</small>
      </label>
      {items.length > 0 && (
        <ul className={styles.items} aria-label={title}>
          {items.map((item) => (
            <li key={item}>
              <span title={item}>{item}</span>
              <button
                type="button"
                title={t('sandbox.remove')}
                aria-label={`${t('sandbox.remove')} ${item}`}
                data-series={id}
                onClick={() => onChange(items.filter((other) => other !== item))}
              >
                <X />
              </button>
            </li>
          ))}
        </ul>
      )}
      <div className={styles.entry}>
        {/* A save leaves out what is still in the field, but would look as if it was in force. */}
        <TextField
          ref={(field) => field?.setCustomValidity(text.trim() && t('sandbox.pending'))}
          id={id}
          value={text}
          placeholder={placeholder}
          onChange={(event) => onText(event.target.value)}
          onKeyDown={handleKey}
        />
        {children}
      </div>
    </div>
  );
}

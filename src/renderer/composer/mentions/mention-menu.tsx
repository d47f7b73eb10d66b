import { File, Search } from 'lucide-react';
import { type ReactNode, useEffect, useRef } from 'react';
import { visibleText } from '#shared/lib/visible-text';
import { skillDisplayOf, skillIconOf } from '../../market/market-snapshot.ts';
import { SkillCardIcon } from '../../market/skill-icon.tsx';
import { FileName } from '../../ui/file-name.tsx';
import { useClickOutside } from '../../ui/use-click-outside.ts';
import type { Mentions } from './use-mentions.ts';
import styles from './mention-menu.module.css';

export function MentionMenu({ mentions }: { mentions: Mentions }) {
  if (!mentions.menu) return null;
  return mentions.menu.kind === 'file' ? <FileMentionMenu mentions={mentions} /> : <SkillMenu mentions={mentions} />;
}

function FileMentionMenu({ mentions }: { mentions: Mentions }) {
  const { entries, loading, truncated, error } = mentions.files;
  const nothingFound = mentions.menu?.query.trim() ? '没有匹配的文件' : '输入关键字搜索工作空间文件';
  return (
    <MenuPanel
      mentions={mentions}
      label="引用工作空间文件"
      searchLabel="搜索工作空间文件"
      emptyText={error || (loading ? '正在搜索工作空间文件…' : nothingFound)}
      note={truncated ? `结果较多，仅显示前 ${entries.length} 条，可继续输入缩小范围` : undefined}
      rows={entries.map((file) => ({
        key: file.path,
        icon: <File />,
        name: <FileName name={file.name} />,
        // A file of the top folder has no path to tell.
        detail: file.relativePath !== file.name && <FileName name={file.relativePath} />,
        title: file.path,
        select: () => mentions.selectMentionFile(file),
      }))}
    />
  );
}

function SkillMenu({ mentions }: { mentions: Mentions }) {
  const { entries, loading, error } = mentions.skills;
  const nothingFound = mentions.menu?.query.trim() ? '没有匹配的技能' : '还没有可用的技能';
  return (
    <MenuPanel
      mentions={mentions}
      label="选择技能"
      searchLabel="搜索技能"
      emptyText={error || (loading ? '正在加载技能…' : nothingFound)}
      rows={entries.map((skill) => ({
        key: skill.id,
        icon: <SkillCardIcon name={skillDisplayOf(skill.name)} icon={skillIconOf(skill)} size={24} />,
        name: visibleText(skillDisplayOf(skill.name)),
        detail: visibleText(skill.description),
        title: skill.description,
        select: () => mentions.selectSkill(skill),
      }))}
    />
  );
}

interface MenuPanelProps {
  mentions: Mentions;
  label: string;
  searchLabel: string;
  emptyText: string;
  note?: string;
  rows: { key: string; icon: ReactNode; name: ReactNode; detail: ReactNode; title: string; select(): void }[];
}

function MenuPanel({ mentions, label, searchLabel, emptyText, note, rows }: MenuPanelProps) {
  const { menu, highlighted, listId, highlightedId } = mentions;
  const root = useClickOutside<HTMLDivElement>(true, mentions.dismiss);
  const field = useRef<HTMLInputElement>(null);
  const isTyped = menu?.token !== undefined;

  useEffect(() => {
    if (!isTyped) field.current?.focus();
  }, [isTyped]);

  useEffect(() => {
    document.getElementById(highlightedId ?? '')?.scrollIntoView({ block: 'nearest' });
  }, [highlightedId]);

  return (
    <div
      ref={root}
      className={styles.menu}
      role="dialog"
      aria-label={label}
      {...{ [`data-${menu?.kind}-menu`]: 'true' }}
    >
      <label className={styles.search}>
        <Search />
        <input
          ref={field}
          role="combobox"
          value={menu?.query}
          placeholder={searchLabel}
          aria-label={searchLabel}
          aria-expanded={rows.length > 0}
          aria-controls={listId}
          aria-activedescendant={highlightedId}
          onChange={(event) => mentions.onQueryChange(event.target.value)}
          onKeyDown={(event) => {
            // With nothing to choose, Enter in this field has nothing to send either.
            if (event.key === 'Enter' && rows.length === 0) return;
            if (mentions.onKeyDown(event.nativeEvent)) event.preventDefault();
          }}
        />
      </label>
      {rows.length === 0 ? (
        <p className={styles.note} role="status">
          {emptyText}
        </p>
      ) : (
        <>
          <ul id={listId} className={styles.list} role="listbox" aria-label={label}>
            {rows.map((row, index) => (
              <li
                key={row.key}
                id={`${listId}-${index}`}
                className={styles.row}
                role="option"
                aria-selected={index === highlighted}
                title={visibleText(row.title)}
                onMouseMove={() => mentions.onHighlight(index)}
                // Pressing the button ends a composition, which changes the rows before the button is released.
                onMouseDown={(event) => {
                  event.preventDefault();
                  if (event.button === 0) row.select();
                }}
              >
                {row.icon}
                <span className={styles.texts}>
                  <span>{row.name}</span>
                  {row.detail && <small>{row.detail}</small>}
                </span>
              </li>
            ))}
          </ul>
          {note && <p className={styles.note}>{note}</p>}
        </>
      )}
    </div>
  );
}

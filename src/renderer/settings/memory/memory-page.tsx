/*
 * Shows the memory's switch, its text and the controls to reset or edit it. All state except the
 * reset dialog lives in a store created once with the module, so a running request and the draft
 * outlive the page. The page asks for a refresh when it opens, and its buttons only start store
 * actions, whose results come back as state and toasts.
 */
import { useEffect, useState } from 'react';
import { zarn } from '../../bridge/zarn.ts';
import { translate, useT } from '../../preferences/translate.ts';
import { showToast, userSwitch } from '../../store/index.ts';
import { Button } from '../../ui/button.tsx';
import { ConfirmModal } from '../../ui/confirm-modal.tsx';
import { SettingRow, ToggleSection } from '../setting-row.tsx';
import { formatFileMeta } from './file-meta.ts';
import { MemoryEditBar } from './memory-edit-bar.tsx';
import { createMemoryStore } from './memory-store.ts';
import styles from './memory.module.css';

const INSTRUCTION_MAX_LENGTH = 500;

/**
 * Must stay outside the component: a store per render would lose its state and register again with
 * the user switch.
 */
const useMemoryStore = createMemoryStore({
  memory: zarn.memory,
  storage: localStorage,
  userSwitch,
  showToast,
  t: translate,
});

/** What the agent remembers about the user, and the ways to change it. */
export function MemoryEvolutionPage() {
  const t = useT();
  const { enabled, content, editedAt, loading, isUnread, toggling, activeRun, editing, draft, ...actions } =
    useMemoryStore();
  const { refreshMemory, toggleMemory, resetMemory, sendEdit, setEditing, setDraft } = actions;
  const [resetOpen, setResetOpen] = useState(false);
  // Seen only while there is no text. Loading goes before unread, so a retry does not show the
  // previous failure.
  const placeholder = loading ? 'memory.loading' : isUnread ? 'memory.unread' : 'memory.empty';
  // Either kind of run blocks both buttons and the input, since the store accepts one at a time.
  const sending = activeRun !== undefined;
  // A Blob counts UTF-8 bytes, not characters: "é" has length 1 but size 2. Without text there is
  // no size or time to show.
  const file = content ? { fileSize: new Blob([content]).size, lastModified: editedAt } : undefined;

  // The action keeps its identity for the store's lifetime, so this runs when the page opens, not
  // after each state change.
  useEffect(() => void refreshMemory(), [refreshMemory]);

  // Closes the dialog at once; the button shows the progress of the reset.
  function confirmReset() {
    setResetOpen(false);
    void resetMemory();
  }

  return (
    <>
      <ToggleSection
        title={t('memory.enabled')}
        desc={t('memory.enabled.hint')}
        checked={enabled}
        busy={toggling}
        toggleTestid="memory-enabled"
        onChange={() => void toggleMemory()}
      />
      <SettingRow label={t('memory.profile')} hint={formatFileMeta(file, t)}>
        <div className={styles.actions}>
          <Button disabled={sending} onClick={() => setResetOpen(true)}>
            {t(activeRun === 'reset' ? 'memory.resetting' : 'memory.reset')}
          </Button>
          <Button disabled={sending || enabled !== true} onClick={() => setEditing(!editing)}>
            {t(editing ? 'memory.edit.close' : 'memory.edit')}
          </Button>
        </div>
      </SettingRow>
      {/* Focusable, so that the keyboard can scroll it. */}
      <div className={styles.content} role="group" aria-label={t('memory.profile')} tabIndex={0}>
        {content || <span className={styles.empty}>{t(placeholder)}</span>}
      </div>
      {editing && (
        <MemoryEditBar
          value={draft}
          placeholder={t('memory.edit.placeholder')}
          sendTitle={t('memory.edit.send')}
          sending={sending}
          maxLength={INSTRUCTION_MAX_LENGTH}
          onChange={setDraft}
          onSubmit={() => void sendEdit()}
          onLimitExceeded={() => showToast(t('memory.edit.limit').replace('{count}', `${INSTRUCTION_MAX_LENGTH}`))}
        />
      )}
      {resetOpen && (
        <ConfirmModal
          danger
          title={t('memory.reset.title')}
          desc={t('memory.reset.desc')}
          confirmText={t('memory.reset.confirm')}
          cancelText={t('memory.reset.cancel')}
          onConfirm={confirmReset}
          onClose={() => setResetOpen(false)}
        />
      )}
    </>
  );
}

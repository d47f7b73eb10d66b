import type { EditorState } from '@codemirror/state';
import type { ViewUpdate } from '@codemirror/view';
import { useState } from 'react';
import type { FoundFile } from '#shared/files/files';
import type { SkillRecord } from '#shared/skills/skills';
import { composerDraftKey } from '../../store/composer-drafts.ts';
import { useAppStore } from '../../store/index.ts';
import { isComposerInCloud } from '../../store/uploads.ts';
import type { EditorRef } from '../editing-surface.tsx';
import { textStart } from '../editor/chips.ts';
import { useFileSearch, useInvocableSkills } from './mention-sources.ts';
import { dismissMention, followCaret, getInvocableSkills, NO_MENTION } from './mention-state.ts';
import { isSameMentionToken, MENTION_REACH, type MentionToken, parseMentionToken } from './mention-token.ts';

export type Mentions = ReturnType<typeof useMentions>;

/** The "@" menu of workspace files and the "/" menu of skills. */
export function useMentions(editor: EditorRef, conversationId: string | undefined) {
  const [state, setState] = useState(NO_MENTION);
  const [highlight, setHighlight] = useState(0);
  const { menu } = state;
  const files = useFileSearch(conversationId, menu?.kind === 'file' ? menu.query : undefined);
  const allSkills = useInvocableSkills(menu?.kind === 'skill');
  const skills = {
    ...allSkills,
    entries: menu?.kind === 'skill' ? getInvocableSkills(allSkills.entries, menu.query) : [],
  };
  const count = (menu?.kind === 'file' ? files : skills).entries.length;
  const highlighted = highlight < count ? highlight : 0;

  const close = () => setState(NO_MENTION);
  const dismiss = () => setState(dismissMention);

  function onEditorUpdate({ state: edited, transactions, docChanged, selectionSet, view }: ViewUpdate): void {
    const happened = (event: string) => transactions.some((transaction) => transaction.isUserEvent(event));
    if (happened('mention') || !(docChanged || selectionSet)) return;
    // The text of a composition is not final. `followComposedText` runs when it is.
    if (view.compositionStarted) return;
    const token = getMentionContextAtCaret(edited);
    if (['input', 'delete', 'undo', 'redo'].some(happened)) {
      return follow({ typing: happened('input'), pasted: happened('input.paste') });
    }
    // Moving the caret closes a menu but never opens one.
    const isInToken = token && isSameMentionToken(menu?.token ?? state.silence?.token, token);
    if (!isInToken && state !== NO_MENTION) close();
  }

  function follow(input: { typing: boolean; pasted?: boolean }): void {
    const token = editor.current ? getMentionContextAtCaret(editor.current.view.state) : undefined;
    if (!token || isComposerInCloud(useAppStore.getState(), conversationId)) return close();
    setState((current) => followCaret(current, { ...input, token, skills: allSkills.entries }));
    setHighlight(0);
  }

  /** Follows the menu's own search field. */
  function onQueryChange(query: string): void {
    if (!menu) return;
    const token = menu.token && { ...menu.token, query, to: menu.token.from + 1 + query.length };
    if (token) {
      editor.current?.view.dispatch({
        changes: { from: token.from, to: menu.token!.to, insert: token.trigger + query },
        selection: { anchor: token.to },
        userEvent: 'mention',
      });
    }
    setState({ menu: { ...menu, query, token } });
    setHighlight(0);
  }

  function choose(insert: () => void): void {
    const view = editor.current?.view;
    if (view && menu?.token) {
      // The letters of a composition come after the token that the menu knows.
      const written = getMentionContextAtCaret(view.state);
      const { from, to } = written && isSameMentionToken(menu.token, written) ? written : menu.token;
      view.dispatch({ changes: { from, to }, userEvent: 'mention' });
    }
    insert();
    close();
    setHighlight(0);
    view?.focus();
  }

  const selectSkill = ({ name }: SkillRecord) => choose(() => editor.current?.insertChips([{ kind: 'skill', name }]));

  function selectMentionFile(file: FoundFile): void {
    const { addLocalFiles } = useAppStore.getState();
    choose(() => {
      let isAdded = false;
      addLocalFiles(composerDraftKey(conversationId), [file], (chips) => {
        isAdded = true;
        editor.current?.insertChips(chips);
      });
      const view = editor.current?.view;
      // A sentence may name a file twice, which is attached once.
      if (!isAdded) view?.dispatch(view.state.replaceSelection(file.name), { userEvent: 'mention' });
    });
  }

  /** Returns true if the key belongs to the open menu. */
  function onKeyDown({ key, isComposing }: KeyboardEvent): boolean {
    if (!menu || isComposing) return false;
    if (key === 'ArrowDown' || key === 'ArrowUp') {
      setHighlight(count > 0 ? (highlighted + (key === 'ArrowDown' ? 1 : count - 1)) % count : 0);
    } else if (key === 'Escape') {
      dismiss();
      editor.current?.view.focus();
    } else if (key !== 'Enter' && key !== 'Tab') {
      return false;
    } else if (count > 0) {
      if (menu.kind === 'file') selectMentionFile(files.entries[highlighted]!);
      else selectSkill(skills.entries[highlighted]!);
    } else if (menu.kind === 'file' && !files.loading && key === 'Enter') {
      // The text just ends with something like "@name", so Enter sends it.
      close();
      return false;
    }
    return true;
  }

  return {
    menu,
    files,
    skills,
    highlighted,
    onHighlight: setHighlight,
    onEditorUpdate,
    /** Waits a frame, because the editor reads the composed text after the event. */
    followComposedText: () =>
      void requestAnimationFrame(() => editor.current?.view.hasFocus && follow({ typing: true })),
    onQueryChange,
    onKeyDown,
    selectSkill,
    selectMentionFile,
    openSkills: () => setState({ menu: { kind: 'skill', query: '' } }),
    close,
    dismiss,
  };
}

function getMentionContextAtCaret(state: EditorState): MentionToken | undefined {
  const { empty, head } = state.selection.main;
  if (!empty) return undefined;
  const from = Math.max(textStart(state), state.doc.lineAt(head).from, head - MENTION_REACH);
  return parseMentionToken(state.sliceDoc(from, head), head);
}

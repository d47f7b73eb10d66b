import { X } from 'lucide-react';
import { type KeyboardEvent, useEffect, useLayoutEffect, useState } from 'react';
import { createPortal } from 'react-dom';
import { MAX_DOCK_ELEMENT_COMMENT_LENGTH } from '#shared/chat/element-blocks';
import { type DockElementContextPayload, dockElementContextKey } from '#shared/chat/elements';
import { withoutTagCharacters } from '#shared/lib/visible-text';
import { registerElementPayload } from '../../dock/index.ts';
import { composerDraftKey } from '../../store/composer-drafts.ts';
import { useAppStore, userSwitch } from '../../store/index.ts';
import { Button } from '../../ui/button.tsx';
import { pageZoom } from '../../ui/page-zoom.ts';
import { TextArea } from '../../ui/text-field.tsx';
import { useClickOutside } from '../../ui/use-click-outside.ts';
import { focusComposer } from '../editing-surface.tsx';
import { positionFor } from './position.ts';
import { type CommentAnchor, type CommentRequest, useCommentRequest } from './request.ts';
import styles from './element-comment.module.css';

const KIND_NAMES: Record<DockElementContextPayload['surfaceKind'], string> = {
  docx: '文档',
  markdown: 'Markdown',
  xlsx: '表格',
  pptx: '幻灯片',
  pdf: 'PDF',
  code: '代码',
};

const close = () => useCommentRequest.setState({ request: undefined });

/** What the user has typed, by element. It stays until the user adds it or presses "取消". */
const drafts = new Map<string, string>();
userSwitch.register({ reset: () => drafts.clear() });

/** Shows the popup that `requestElementComment` asks for. */
export function ElementCommentPopup({ conversationId }: { conversationId?: string }) {
  const request = useCommentRequest((state) => state.request);
  useEffect(() => close, [conversationId]);
  if (!request) return null;
  const key = dockElementContextKey(request.payload);
  return createPortal(<CommentForm key={key} {...request} conversationId={conversationId} />, document.body);
}

function CommentForm({ payload, anchor, conversationId }: CommentRequest & { conversationId?: string }) {
  const key = dockElementContextKey(payload);
  const [text, setText] = useState(drafts.get(key) ?? '');
  const comment = withoutTagCharacters(text).trim();
  // A stray click must not throw away what the user has typed.
  const root = useClickOutside<HTMLDivElement>(!comment, close);

  useLayoutEffect(() => {
    if (root.current) place(root.current, anchor);
    // An editor may take the focus back while it finishes the click that opened the popup.
    const frame = requestAnimationFrame(() => root.current?.querySelector('textarea')?.focus());
    return () => cancelAnimationFrame(frame);
  }, [root, anchor]);

  function change(typed: string): void {
    setText(typed);
    drafts.set(key, typed);
  }

  function dismiss(): void {
    drafts.delete(key);
    close();
  }

  function submit(): void {
    const element = comment ? { ...payload, comment } : payload;
    // The write-back takes the picked text as the expected one if the agent gives none.
    registerElementPayload(element.tabId, element);
    useAppStore.getState().addComposerElement(composerDraftKey(conversationId), element);
    dismiss();
    // The user goes on with the message that the element has joined.
    focusComposer();
  }

  function onKeyDown(event: KeyboardEvent): void {
    // The editors' shortcuts listen on the document.
    event.stopPropagation();
    if (event.nativeEvent.isComposing) return;
    if (event.key === 'Escape') close();
    if (event.key === 'Enter' && !event.shiftKey && event.target instanceof HTMLTextAreaElement) {
      event.preventDefault();
      submit();
    }
  }

  return (
    <div ref={root} className={styles.popup} role="dialog" aria-label="评论" onKeyDown={onKeyDown}>
      <div className={styles.row}>
        <p className={styles.label} title={payload.label}>
          {payload.label || payload.ref}
        </p>
        <span className={styles.badge}>{KIND_NAMES[payload.surfaceKind]}</span>
        <button type="button" className={styles.close} aria-label="关闭" title="关闭" onClick={close}>
          <X />
        </button>
      </div>
      <TextArea
        autoFocus
        rows={2}
        aria-label="修改意见"
        placeholder="输入修改意见"
        maxLength={MAX_DOCK_ELEMENT_COMMENT_LENGTH}
        value={text}
        onChange={(event) => change(event.target.value)}
      />
      <p className={styles.hint}>Enter 添加，Shift+Enter 换行</p>
      <div className={styles.row}>
        <span className={styles.counter}>
          {text.length}/{MAX_DOCK_ELEMENT_COMMENT_LENGTH}
        </span>
        <Button small onClick={dismiss}>
          取消
        </Button>
        <Button small kind="primary" onClick={submit}>
          添加到对话
        </Button>
      </div>
    </div>
  );
}

function place(popup: HTMLElement, { x, y, height }: CommentAnchor): void {
  const zoom = pageZoom();
  const anchor = { x: x / zoom, y: y / zoom, height: height / zoom };
  const { left, top } = positionFor(anchor, { width: innerWidth / zoom, height: innerHeight / zoom });
  Object.assign(popup.style, { left: `${left}px`, top: `${top}px` });
}

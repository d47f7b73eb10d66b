import { type KeyboardEvent, useEffect, useLayoutEffect, useState } from 'react';
import { createPortal } from 'react-dom';
import { MAX_DOCK_ELEMENT_COMMENT_LENGTH } from '#shared/chat/element-blocks';
import { dockElementContextKey } from '#shared/chat/elements';
import { registerElementPayload } from '../../dock/index.ts';
import { composerDraftKey } from '../../store/composer-drafts.ts';
import { useAppStore } from '../../store/index.ts';
import { Button } from '../../ui/button.tsx';
import { pageZoom } from '../../ui/page-zoom.ts';
import { TextArea } from '../../ui/text-field.tsx';
import { useClickOutside } from '../../ui/use-click-outside.ts';
import { type CommentAnchor, type CommentRequest, useCommentRequest } from './request.ts';
import styles from './element-comment.module.css';

const GAP = 8;

const close = () => useCommentRequest.setState({ request: undefined });

/** Shows the popup that `requestElementComment` asks for. */
export function ElementCommentPopup({ conversationId }: { conversationId?: string }) {
  const request = useCommentRequest((state) => state.request);
  useEffect(() => close, [conversationId]);
  if (!request) return null;
  const key = dockElementContextKey(request.payload);
  return createPortal(<CommentForm key={key} {...request} conversationId={conversationId} />, document.body);
}

function CommentForm({ payload, anchor, conversationId }: CommentRequest & { conversationId?: string }) {
  const [text, setText] = useState('');
  const comment = text.trim();
  // A stray click must not throw away what the user has typed.
  const root = useClickOutside<HTMLDivElement>(!comment, close);

  useLayoutEffect(() => {
    if (root.current) place(root.current, anchor);
    // An editor may take the focus back while it finishes the click that opened the popup.
    const frame = requestAnimationFrame(() => root.current?.querySelector('textarea')?.focus());
    return () => cancelAnimationFrame(frame);
  }, [root, anchor]);

  function submit(): void {
    const element = comment ? { ...payload, comment } : payload;
    // The write-back takes the picked text as the expected one if the agent gives none.
    registerElementPayload(element.tabId, element);
    useAppStore.getState().addComposerElement(composerDraftKey(conversationId), element);
    close();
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
      <p className={styles.label} title={payload.label}>
        {payload.label || payload.ref}
      </p>
      <TextArea
        autoFocus
        rows={3}
        aria-label="修改意见"
        placeholder="输入修改意见"
        maxLength={MAX_DOCK_ELEMENT_COMMENT_LENGTH}
        value={text}
        onChange={(event) => setText(event.target.value)}
      />
      <div className={styles.actions}>
        <Button small onClick={close}>
          取消
        </Button>
        <Button small kind="primary" onClick={submit}>
          添加到对话
        </Button>
      </div>
    </div>
  );
}

/** Puts the popup below the anchor, or above it if there is no room, and keeps it inside the window. */
function place(popup: HTMLElement, anchor: CommentAnchor): void {
  const { width, height } = popup.getBoundingClientRect();
  const below = anchor.y + anchor.height + GAP;
  const top = below + height + GAP <= innerHeight ? below : anchor.y - GAP - height;
  const within = (start: number, room: number) => `${Math.max(GAP, Math.min(start, room - GAP)) / pageZoom()}px`;
  popup.style.left = within(anchor.x, innerWidth - width);
  popup.style.top = within(top, innerHeight - height);
}

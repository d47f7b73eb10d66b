import { FileQuestion, Globe } from 'lucide-react';
import { type MouseEvent, useEffect, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { type DockPaneProps, dockKeyOf, dockTabPayloadString } from '../../dock/index.ts';
import { isPageTab } from '../../dock/pane.ts';
import { PageSurface } from '../../embedded/page-surface.tsx';
import { EmptyState, FailedState } from '../../ui/page/page-state.tsx';
import { composerField } from '../../ui/resting-focus.ts';
import { PageDialog } from './page-dialog.tsx';
import { closeTabPage, tabPageOf } from './tab-pages.ts';
import { BrowserToolbar } from './toolbar.tsx';
import { useWebElementPicker } from './use-web-element-picker.ts';
import styles from './browser-pane.module.css';

export function BrowserPreviewPane({ tabId, payload, active, ctx }: DockPaneProps) {
  const [page] = useState(() => tabPageOf(tabId, dockKeyOf(ctx.conversationId), dockTabPayloadString(payload, 'url')));
  const { link, url, status, loads, dialog, isDownload } = useStore(page.store);
  // A message about the address or the picker lasts until the next load.
  const [notice, setNotice] = useState<{ text: string; loads: number }>();
  const onError = (text: string | undefined) => setNotice(text ? { text, loads } : undefined);
  const picker = useWebElementPicker({ tabId, getWebview: () => link, onError });
  const { cancel } = picker;
  const isPick = useRef(false);
  /** After a click that picks an element, the user goes on with the message. */
  function onMouse(event: MouseEvent): void {
    const { type, detail } = event;
    if (type === 'mousedown' && detail === 1) isPick.current = picker.picking;
    if (!isPick.current) return;
    // The second click of a double-click would operate the page.
    if (detail > 1) {
      event.preventDefault();
      event.stopPropagation();
    } else if (type === 'mouseup') composerField()?.focus();
  }
  const body = useRef<HTMLDivElement>(null);
  function focusPage(): void {
    const focus = () => body.current?.querySelector('textarea')?.focus();
    // A new tab has its page only after the next render.
    if (link) focus();
    else requestAnimationFrame(focus);
  }
  const error = notice?.loads === loads ? notice.text : isDownload && '内置浏览器不能下载文件';

  useEffect(() => {
    if (!active) return;
    link?.send({ type: 'visible', isVisible: true });
    return () => link?.send({ type: 'visible', isVisible: false });
  }, [link, active]);
  useEffect(() => (isPageTab(tabId) ? () => closeTabPage(tabId) : undefined), [tabId]);
  useEffect(() => cancel, [cancel, loads, link, active]);

  return (
    <>
      <BrowserToolbar
        page={page}
        picker={ctx.commentable === false ? undefined : picker}
        onError={onError}
        onOpen={focusPage}
      />
      {error && (
        <p className={styles.error} role="alert">
          {error}
        </p>
      )}
      <div ref={body} className={styles.body} onMouseDownCapture={onMouse} onMouseUpCapture={onMouse}>
        {link && <PageSurface page={link} label="网页" className={styles.page} />}
        {(!link || ['missing', 'failed', 'untrusted'].includes(status)) && (
          <div className={styles.cover}>
            {!url && <EmptyState icon={Globe} text="打开网页" hint="在地址栏输入网址或本地 html 路径" />}
            {status === 'missing' && <EmptyState icon={FileQuestion} text="文件不存在" hint="它可能已被移动或删除" />}
            {/* Covers the browser's own error page, which may be in another language. */}
            {status === 'failed' && (
              <FailedState text="页面加载失败，请检查地址" retryLabel="重新加载" onRetry={() => page.go(0)} />
            )}
            {status === 'untrusted' && (
              <FailedState text="网站的证书不受信任，不能打开" retryLabel="重新加载" onRetry={() => page.go(0)} />
            )}
            {status === 'gone' && (
              <FailedState text="页面已停止运行" retryLabel="重新加载" onRetry={() => page.go(0)} />
            )}
          </div>
        )}
        {link && dialog && <PageDialog dialog={dialog} onAnswer={page.answer} />}
      </div>
    </>
  );
}

import { useEffect, useRef, useState } from 'react';
import type { EmbeddedEvent } from '#shared/desktop/embedded';
import { ConfirmModal } from '../ui/confirm-modal.tsx';
import { NoticeModal } from '../ui/notice-modal.tsx';
import { type PageLink, openPageLink } from './page-link.ts';
import { PageSurface } from './page-surface.tsx';

interface EmbeddedPageProps {
  /** Selects the cookies and storage that the page uses. */
  partition: string;
  url: string;
  label: string;
  className?: string;
  /** Gets the events of loading, the page's messages, and that the user has entered something. */
  onEvent(event: EmbeddedEvent): void;
}

const REPORTED = new Set<EmbeddedEvent['type']>(['start', 'dom-ready', 'finish', 'fail', 'gone', 'message', 'edited']);

/** A web page that lives as long as this component, and whose dialogs are modal. */
export function EmbeddedPage({ partition, url, label, className, onEvent }: EmbeddedPageProps) {
  const listener = useRef(onEvent);
  const [page, setPage] = useState<PageLink>();
  const [dialog, setDialog] = useState<EmbeddedEvent & { type: 'dialog' }>();

  useEffect(() => {
    listener.current = onEvent;
  });

  useEffect(() => {
    const link = openPageLink(partition, (event) => {
      if (event.type === 'attached') setPage(link);
      else if (event.type === 'dialog' && event.kind === 'prompt')
        link.send({ type: 'answerDialog', isAccepted: false });
      else if (event.type === 'dialog') setDialog(event);
      else if (REPORTED.has(event.type)) listener.current(event);
    });
    return link.close;
  }, [partition]);

  useEffect(() => page?.send({ type: 'navigate', url }), [page, url]);

  const answer = (isAccepted: boolean) => {
    setDialog(undefined);
    page?.send({ type: 'answerDialog', isAccepted });
  };

  return (
    <>
      {page ? <PageSurface page={page} label={label} className={className} /> : <div className={className} />}
      {dialog?.kind === 'alert' && <NoticeModal text={dialog.message} onClose={() => answer(true)} />}
      {dialog?.kind === 'confirm' && (
        <ConfirmModal
          title="提示"
          desc={dialog.message}
          confirmText="确定"
          onConfirm={() => answer(true)}
          onClose={() => answer(false)}
        />
      )}
    </>
  );
}

import { useState } from 'react';
import { createPortal } from 'react-dom';
import { useShallow } from 'zustand/react/shallow';
import { visibleText } from '#shared/lib/visible-text';
import { tasksWaitingElsewhere } from '../sidebar/task-mark.ts';
import { useAppStore } from '../store/index.ts';
import { useAnnouncement, useAnnouncements } from '../ui/announce.ts';

/** The region through which the application speaks to users of screen readers. */
export function Announcements() {
  const announcements = useAnnouncements();
  const waiting = useAppStore(useShallow(tasksWaitingElsewhere));
  return (
    <>
      {waiting.map(({ id, title }) => (
        <WaitingTask key={id} title={title} />
      ))}
      {createPortal(
        // Without `aria-live`, an open dialog would hide it.
        <div className="visually-hidden" role="status" aria-live="polite" aria-atomic="false">
          {announcements.map(({ id, text }) => (
            <p key={id}>{visibleText(text)}</p>
          ))}
        </div>,
        document.body,
      )}
    </>
  );
}

function WaitingTask({ title }: { title: string }) {
  // A new task may get its title while it waits, and is announced once.
  const [announcedTitle] = useState(title);
  useAnnouncement(`「${announcedTitle}」在等你确认`);
  return null;
}

import { useEffect } from 'react';
import { create } from 'zustand';

let lastId = 0;

/** What the frame's status region holds. */
export const useAnnouncements = create<{ id: number; text: string }[]>()(() => []);

/** Says a text to users of screen readers. Returns a function that takes it off the page. */
export function announce(text: string): () => void {
  const id = ++lastId;
  useAnnouncements.setState((others) => [...others, { id, text }], true);
  return () => useAnnouncements.setState((all) => all.filter((one) => one.id !== id), true);
}

/** Announces a text once it appears or changes. Another `key` announces the same text again. */
export function useAnnouncement(text: string | false | undefined, key?: string): void {
  useEffect(() => (text ? announce(text) : undefined), [text, key]);
}

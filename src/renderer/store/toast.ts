import type { ReactNode } from 'react';
import { create, type StoreApi, type UseBoundStore } from 'zustand';

interface ToastOptions {
  /** Shown as a tooltip. */
  detail?: string;
  icon?: ReactNode;
  /** A light card instead of the dark box, for notices of errors. */
  tone?: 'card';
  /** Comes back after the toasts that replace it. */
  isNotice?: true;
}

export interface AppToast extends ToastOptions {
  id: number;
  message: string;
  durationMs: number;
}

export interface ToastState {
  toast?: AppToast;
  /** The notices that were replaced and not closed, the latest last. */
  notices: readonly AppToast[];
  /** Replaces the current toast. */
  showToast(message: string, durationMs?: number, options?: ToastOptions): void;
  /** For what happens long after the user's action. They may be away, so it stays until they close it. */
  showLastingToast(message: string, detail?: string): void;
  clearToast(id: number): void;
  clearLastingToasts(): void;
}

export function createToastStore(): UseBoundStore<StoreApi<ToastState>> {
  return create<ToastState>()((set, get) => ({
    notices: [],
    showToast(message, durationMs = 2000, options = {}) {
      const text = message.trim();
      if (!text) return;
      const { toast, notices } = get();
      set({
        toast: { ...options, id: Date.now(), message: text, durationMs },
        notices: toast?.isNotice ? [...notices, toast] : notices,
      });
    },
    showLastingToast: (message, detail) => get().showToast(message, Infinity, { detail, tone: 'card', isNotice: true }),
    clearLastingToasts() {
      const isBrief = ({ durationMs }: AppToast) => durationMs !== Infinity;
      set(({ toast, notices }) => ({
        toast: toast && isBrief(toast) ? toast : undefined,
        notices: notices.filter(isBrief),
      }));
    },
    clearToast(id) {
      const { toast, notices } = get();
      if (toast?.id === id) set({ toast: notices.at(-1), notices: notices.slice(0, -1) });
    },
  }));
}

import type { ReactNode } from 'react';
import { create, type StoreApi, type UseBoundStore } from 'zustand';

interface ToastOptions {
  /** Shown as a tooltip. */
  detail?: string;
  icon?: ReactNode;
  /** A light card instead of the dark box, for notices of errors. */
  tone?: 'card';
  /** Comes back after another toast that replaces it. */
  isNotice?: true;
}

export interface AppToast extends ToastOptions {
  id: number;
  message: string;
  durationMs: number;
}

export interface ToastState {
  toast?: AppToast;
  /** A notice that was replaced by the current toast. */
  replacedNotice?: AppToast;
  /** Replaces the current toast. */
  showToast(message: string, durationMs?: number, options?: ToastOptions): void;
  /** For what happens long after the user's action. They may be away, so it stays until they close it. */
  showLastingToast(message: string, detail?: string): void;
  clearToast(id: number): void;
  clearLastingToasts(): void;
}

export function createToastStore(): UseBoundStore<StoreApi<ToastState>> {
  return create<ToastState>()((set, get) => ({
    showToast(message, durationMs = 2000, options = {}) {
      const text = message.trim();
      if (!text) return;
      const { toast, replacedNotice } = get();
      set({
        toast: { ...options, id: Date.now(), message: text, durationMs },
        replacedNotice: toast?.isNotice ? toast : replacedNotice,
      });
    },
    showLastingToast: (message, detail) => get().showToast(message, Infinity, { detail, tone: 'card', isNotice: true }),
    clearLastingToasts() {
      const kept = (toast?: AppToast) => (toast?.durationMs === Infinity ? undefined : toast);
      set(({ toast, replacedNotice }) => ({ toast: kept(toast), replacedNotice: kept(replacedNotice) }));
    },
    clearToast(id) {
      if (get().toast?.id === id) set({ toast: get().replacedNotice, replacedNotice: undefined });
    },
  }));
}

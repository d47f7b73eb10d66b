import type { ReactNode } from 'react';
import { create, type StoreApi, type UseBoundStore } from 'zustand';

interface ToastOptions {
  /** Shown as a tooltip. */
  detail?: string;
  icon?: ReactNode;
  /** A light card instead of the dark box, for notices of errors. */
  tone?: 'card';
}

export interface AppToast extends ToastOptions {
  id: number;
  message: string;
  durationMs: number;
}

export interface ToastState {
  toast?: AppToast;
  /** Replaces the current toast. */
  showToast(message: string, durationMs?: number, options?: ToastOptions): void;
  clearToast(id: number): void;
}

export function createToastStore(): UseBoundStore<StoreApi<ToastState>> {
  return create<ToastState>()((set, get) => ({
    showToast(message, durationMs = 2000, options = {}) {
      const text = message.trim();
      if (text) set({ toast: { ...options, id: Date.now(), message: text, durationMs } });
    },
    clearToast(id) {
      if (get().toast?.id === id) set({ toast: undefined });
    },
  }));
}

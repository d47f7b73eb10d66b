import type { StoreContext } from './context.ts';

interface ToastOptions {
  /** Shown when the pointer rests on the toast. */
  detail?: string;
}

export interface AppToast extends ToastOptions {
  id: number;
  message: string;
  durationMs: number;
}

export interface ToastSlice {
  toast?: AppToast;
  /** Takes the place of the one shown. */
  showToast(message: string, durationMs?: number, options?: ToastOptions): void;
  clearToast(id: number): void;
}

export function createToastSlice({ get, set }: StoreContext): ToastSlice {
  return {
    showToast(message, durationMs = 2000, options = {}) {
      const text = message.trim();
      if (text) set({ toast: { ...options, id: Date.now(), message: text, durationMs } });
    },
    clearToast(id) {
      if (get().toast?.id === id) set({ toast: undefined });
    },
  };
}

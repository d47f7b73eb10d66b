import type { DockElementContextPayload } from '#shared/chat/elements';

export type DockEditCode = 'STALE_REF' | 'VALUE_MISMATCH' | 'NOT_FOUND' | 'UNSUPPORTED';

/** A refusal's message is a Chinese sentence for the agent. */
export type DockEditRefusal = { ok: false; code: DockEditCode; message: string };
export type DockEditResult = { ok: true; dirty: true } | DockEditRefusal;

/** An editor returns the cell's reference. A preview only shows the new value, and can't save it. */
export type DockCellEdit = { ref: string } | 'in-preview';

/** Lets the agent reach the live document of an open tab. Refusals are returned, not thrown. */
export interface DockModelProvider {
  getModel(): Promise<unknown>;
  /** `status` is "ready" once the file is loaded. `conflict` means that the last save found the file changed on disk. */
  getState?(): { status: string; dirty: boolean; conflict: boolean };
  /**
   * Returns the text that the element holds now, for a cell what it shows, or undefined if it is gone. `known` is what it
   * held last.
   */
  getText?(ref: string, known?: string): string | undefined | Promise<string | undefined>;
  /** `expected` is the text that the agent believes the element holds. Success leaves the document dirty. */
  setText?(ref: string, text: string, expected?: string): DockEditResult;
  /** Returns whether the element was brought into view. */
  locate?(ref: string): boolean;
  /** A preview returns false if there is no such cell. */
  setCell?(sheetName: string, a1: string, value: string): DockCellEdit | DockEditRefusal | false;
}

const providers = new Map<string, DockModelProvider>();
const payloads = new Map<string, Map<string, DockElementContextPayload>>();

export function registerModelProvider(tabId: string, provider: DockModelProvider): void {
  providers.set(tabId, provider);
}

export function unregisterModelProvider(tabId: string): void {
  providers.delete(tabId);
}

export function getModelProvider(tabId: string): DockModelProvider | undefined {
  return providers.get(tabId);
}

/** Remembers an element that the user picked, in place of an earlier pick of it. */
export function registerElementPayload(tabId: string, payload: DockElementContextPayload): void {
  payloads.set(tabId, (payloads.get(tabId) ?? new Map<string, DockElementContextPayload>()).set(payload.ref, payload));
}

export function getElementPayload(tabId: string, ref: string): DockElementContextPayload | undefined {
  return payloads.get(tabId)?.get(ref);
}

/** In the order in which they were first picked. */
export function listElementPayloads(tabId: string): DockElementContextPayload[] {
  return [...(payloads.get(tabId)?.values() ?? [])];
}

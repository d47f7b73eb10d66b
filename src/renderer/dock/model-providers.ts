/** Lets the agent reach the live document of an open tab. */
interface DockModelProvider {
  getModel(): Promise<unknown>;
  /** Returns whether the value was written. */
  setCell?(sheetName: string, a1: string, value: string): boolean;
}

const providers = new Map<string, DockModelProvider>();

export function registerModelProvider(tabId: string, provider: DockModelProvider): void {
  providers.set(tabId, provider);
}

export function unregisterModelProvider(tabId: string): void {
  providers.delete(tabId);
}

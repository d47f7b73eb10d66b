/** What the agent remembers of the user. */

export interface MemorySettings {
  enabled: boolean;
}

export interface MemoryProfile {
  payload: { userMd: string; memoryMd: string };
  meta: { project_id: Record<string, unknown>; projectFilter: Record<string, unknown> };
}

/** How many rows went; the agent answers this only when none is left. */
export interface MemoryResetResult {
  cleared: true;
  memoryRows: number;
  stateRows: number;
  indexRows: number;
  securityRows: number;
  failedRows: 0;
}

export interface MemoryModifyResult {
  atomIds: string[];
  storeCompleted: boolean;
  triggerAttempted: boolean;
  triggerCompleted: boolean;
  slotNames: 'global';
}

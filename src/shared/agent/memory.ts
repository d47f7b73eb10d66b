/** The agent's long-term memory about the user. */

export interface MemorySettings {
  enabled: boolean;
}

export interface MemoryProfile {
  payload: { userMd: string; memoryMd: string };
  meta: { project_id: Record<string, unknown>; projectFilter: Record<string, unknown> };
}

/** Counts of deleted rows. The agent returns this only if every row was deleted. */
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

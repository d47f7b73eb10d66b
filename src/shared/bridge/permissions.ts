import type { PermissionProfile } from '../chat/permission.ts';
import { operation } from './define.ts';

/** The profile that the user last chose for each conversation. No turn runs with more access than that. */
export const permissions = {
  /** By conversation id. */
  listLimits: operation<() => Promise<Record<string, PermissionProfile>>>(),
  setLimit: operation<(conversationId: string, profile: PermissionProfile) => Promise<void>>(),
};

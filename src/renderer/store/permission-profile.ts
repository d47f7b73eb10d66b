import { DEFAULT_SESSION_PERMISSION, type PermissionProfile } from '#shared/chat/permission';
import type { StoreContext } from './context.ts';

export interface PermissionProfileSlice {
  /** The permission profile of the next new task. Reset to the default once a task starts. */
  permissionProfile: PermissionProfile;
  setPermissionProfile(profile: PermissionProfile, conversationId?: string): void;
}

export function createPermissionProfileSlice({ set, bindConversation }: StoreContext): PermissionProfileSlice {
  return {
    permissionProfile: DEFAULT_SESSION_PERMISSION,
    setPermissionProfile(permissionProfile, conversationId) {
      if (conversationId) bindConversation(conversationId, { permissionProfile });
      else set({ permissionProfile });
    },
  };
}

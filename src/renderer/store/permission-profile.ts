import { DEFAULT_SESSION_PERMISSION, type PermissionProfile, strictestProfile } from '#shared/chat/permission';
import type { StoreContext } from './context.ts';

export interface PermissionProfileSlice {
  /** The permission profile of the next new task. Reset to the default once a task starts. */
  permissionProfile: PermissionProfile;
  /** `fromRemote` marks a change made on the phone, which is not sent back to it. */
  setPermissionProfile(profile: PermissionProfile, conversationId?: string, options?: { fromRemote?: boolean }): void;
  /** Takes back access that the user withdrew just before the browser crashed. Runs once per user; never rejects. */
  restorePermissionProfiles(): Promise<void>;
}

export function createPermissionProfileSlice(context: StoreContext): PermissionProfileSlice {
  const { zarn, set, user, bindings, bindConversation, showToast } = context;

  const restorePermissionProfiles = user.own(async () => {
    const { signal } = user;
    // The core enforces the limits anyway, so a failure affects only what is shown.
    const limits = await zarn.permissions.listLimits().catch(() => ({}));
    if (signal.aborted) return;
    for (const [conversationId, limit] of Object.entries(limits)) {
      const shown = bindings().of(conversationId).permissionProfile;
      if (shown && strictestProfile([shown, limit]) !== shown)
        bindConversation(conversationId, { permissionProfile: limit });
    }
  });

  return {
    permissionProfile: DEFAULT_SESSION_PERMISSION,
    setPermissionProfile(permissionProfile, conversationId, { fromRemote } = {}) {
      if (!conversationId) return set({ permissionProfile });
      const previous = bindings().of(conversationId).permissionProfile ?? DEFAULT_SESSION_PERMISSION;
      bindConversation(conversationId, { permissionProfile });
      zarn.permissions.setLimit(conversationId, permissionProfile).catch(() => showToast('权限设置未能保存，请重试'));
      if (fromRemote || permissionProfile === previous) return;
      zarn.chat.updateTopicProperty(conversationId, permissionProfile).catch(() => undefined);
    },
    restorePermissionProfiles,
  };
}

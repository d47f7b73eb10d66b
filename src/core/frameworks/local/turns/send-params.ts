import { AGENT_MODES } from '#shared/agent/protocol';
import type { ChatSendOptions, DevuMode } from '#shared/chat/chat';
import type { Fields } from '#shared/lib/fields';

export const TEAM_MODE = 'team';

export interface ConversationModes {
  hasTeam: boolean;
  devuMode?: DevuMode;
}

export function modeParams({ hasTeam, devuMode }: ConversationModes): Fields {
  return { mode: hasTeam ? TEAM_MODE : AGENT_MODES[devuMode ?? 'devu'], ...(devuMode && { devu_mode: devuMode }) };
}

export function directoryParams({ projectDir, permissionProfile }: ChatSendOptions): Fields {
  if (!projectDir) return {};
  const isTrusted = permissionProfile === 'full_access';
  return { project_dir: projectDir, cwd: projectDir, ...(isTrusted && { trusted_dirs: [projectDir] }) };
}

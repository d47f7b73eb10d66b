import { AGENT_MODES } from '#shared/agent/protocol';
import type { DevuMode } from '#shared/chat/chat';
import type { Fields } from '#shared/lib/fields';
import type { AgentTurn } from './turn.ts';

export const TEAM_MODE = 'team';

export interface ConversationModes {
  hasTeam: boolean;
  devuMode?: DevuMode;
}

export function modeParams({ hasTeam, devuMode }: ConversationModes): Fields {
  return { mode: hasTeam ? TEAM_MODE : AGENT_MODES[devuMode ?? 'devu'], ...(devuMode && { devu_mode: devuMode }) };
}

export function directoryParams(projectDir: string | undefined): Fields {
  return projectDir ? { project_dir: projectDir, cwd: projectDir } : {};
}

/** The user may have changed the turn's profile since its last request. */
export function trustParams({ params, open }: Pick<AgentTurn, 'params' | 'open'>): Fields {
  const { project_dir: folder } = params;
  return folder && open.profile === 'full_access' ? { trusted_dirs: [folder] } : {};
}

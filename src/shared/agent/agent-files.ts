import { createHash } from 'node:crypto';

/** The runtime workspace folder, inside a user's data root. */
export const AGENT_WORKSPACE_DIR = 'rezuvevoviz';

/** File names in the runtime workspace folder, shared by the core and the agent. */
export const AGENT_CONFIG_FILE = 'config.yaml';
export const AGENT_ENV_FILE = '.env';
export const AGENT_SESSIONS_DIR = 'agent/sessions';
export const SESSION_METADATA_FILE = 'metadata.json';
/** Holds one folder per installed skill, named by its slug. */
export const AGENT_SKILLS_DIR = 'agent/skills';
/** `{ disabled: [NAME] }`: the skills that the user switched off. The core writes it and the agent reads it. */
export const DISABLED_SKILLS_FILE = 'agent/disabled-skills.json';
/** Each holds one folder per expert package, named by its id. */
export const AGENT_EXPERTS_DIR = 'agent/workspace/experts';
export const AGENT_EXPERTS_CACHE_DIR = 'agent/workspace/experts_cache';
/** The jobs of the agent's gateway. */
export const CRON_JOBS_FILE = 'cron_jobs.json';
/** Records which version of the packaged files "config.yaml" was last synced with. */
export const TEMPLATE_STAMP_FILE = '.config-template';

/** Names inside the packaged resources folder of the agent program. */
export const CONFIG_TEMPLATE_FILE = 'config.yaml';
export const BUILTIN_RULES_FILE = 'builtin-rules.md';

/** Relative to the resources folder, without the platform's executable extension. */
export const AGENT_PROGRAM = 'rezuvevoviz/rezuvevoviz';
export const AGENT_PACKAGED_RESOURCES = 'rezuvevoviz/_internal/rezuvevoviz/resources';

/** Files of the memory service, relative to the resources folder. It counts as installed only if all exist. */
export const MEMORY_SERVICE = 'ostrum/service/ostrum_memory_service';
export const MEMORY_MCP_SERVER = 'ostrum/mcp/ostrum_mcp_server';
export const MEMORY_BRIDGE = 'ostrum/native/ostm_tamseldevu_bridge.dll';
export const MEMORY_CORE = 'ostrum/native/ostm_memory_core.dll';

export function templateStamp(template: string, rules: string): string {
  return createHash('sha256').update(`${template}\0${rules}`).digest('hex');
}

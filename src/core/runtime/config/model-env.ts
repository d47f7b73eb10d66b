/** The agent's model endpoint. Always the local model proxy, never the upstream service. */
export interface AgentModelEndpoint {
  apiBase: string;
  modelName: string;
  provider: string;
}

function setLine(lines: string[], key: string, value: string): void {
  const line = `${key}=${JSON.stringify(value)}`;
  const index = lines.findIndex((text) => new RegExp(`^${key}\\s*=`).test(text));
  if (index === -1) lines.push(line);
  else lines[index] = line;
}

const SETTING = /^[ \t]*(?:export[ \t]+)?(\w+)[ \t]*=[ \t]*(.*?)\s*$/gm;
const MODEL_SETTING = /^(?:API_BASE|API_KEY|MODEL_NAME|MODEL_PROVIDER|CUSTOM_HEADERS)$/i;
/** They decide which programs the agent starts, or what these load. */
const PROGRAM_SETTING =
  /^(?:PATH|PATHEXT|NODE_OPTIONS|NODE_PATH|PYTHONPATH|PYTHONHOME|LD_PRELOAD|LD_LIBRARY_PATH|OSTM_MCP_EXE)$/i;

/**
 * Returns the settings that choose the agent's model, or also its programs. A repeated one is listed again, as agents
 * differ in which they use.
 */
export function readEnvRules(text: string, withPrograms: boolean): string[] {
  const settings = Array.from(text.matchAll(SETTING), ([, key, value]) => {
    if (!MODEL_SETTING.test(key!) && !(withPrograms && PROGRAM_SETTING.test(key!))) return [];
    const unquoted = value!.replace(/^(["'])(.*)\1$/, '$2').replaceAll(/\\(["\\])/g, '$1');
    return `${key}=${unquoted}`;
  });
  return settings.flat().sort();
}

/** Writes the endpoint to the agent's ".env", removes plain-text API keys and preserves all other lines. */
export function patchModelEnv(text: string, endpoint: AgentModelEndpoint): string {
  const lines = text.split(/\r?\n/).filter((line) => !/^API_KEY\s*=/.test(line));
  while (lines.at(-1) === '') lines.pop();
  setLine(lines, 'API_BASE', endpoint.apiBase);
  setLine(lines, 'MODEL_NAME', endpoint.modelName);
  setLine(lines, 'MODEL_PROVIDER', endpoint.provider);
  // Custom headers may contain credentials, so the model proxy adds them and this plain-text file omits them.
  setLine(lines, 'CUSTOM_HEADERS', '');
  return `${lines.join('\n')}\n`;
}

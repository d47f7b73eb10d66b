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

const MODEL_LINE =
  /^[ \t]*(?:export[ \t]+)?(API_BASE|API_KEY|MODEL_NAME|MODEL_PROVIDER|CUSTOM_HEADERS)[ \t]*=[ \t]*(.*?)\s*$/gm;

/** Returns the settings that choose the agent's model. A repeated one is listed again, as agents differ in which they use. */
export function readModelEnv(text: string): string[] {
  const settings = Array.from(text.matchAll(MODEL_LINE), ([, key, value]) => {
    const unquoted = value!.replace(/^(["'])(.*)\1$/, '$2').replaceAll(/\\(["\\])/g, '$1');
    return `${key}=${unquoted}`;
  });
  return settings.sort();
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

/** Where the agent finds its model: the local model proxy, never the service itself. */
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

/** Puts the endpoint into the agent's ".env" and keeps every other line, except keys in plain text. */
export function patchModelEnv(text: string, endpoint: AgentModelEndpoint): string {
  const lines = text.split(/\r?\n/).filter((line) => !/^API_KEY\s*=/.test(line));
  while (lines.at(-1) === '') lines.pop();
  setLine(lines, 'API_BASE', endpoint.apiBase);
  setLine(lines, 'MODEL_NAME', endpoint.modelName);
  setLine(lines, 'MODEL_PROVIDER', endpoint.provider);
  // The model proxy adds the user's own headers: they may hold a credential, and this file is plain text.
  setLine(lines, 'CUSTOM_HEADERS', '');
  return `${lines.join('\n')}\n`;
}

import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { build } from 'esbuild';
import { layOutAgent } from '../layout.ts';

/** Builds the agent and installs it under `folder`. Returns the executable's path. */
export async function installTestAgent(folder: string): Promise<string> {
  await build({
    entryPoints: {
      agent: join(import.meta.dirname, '../main.ts'),
      memory: join(import.meta.dirname, '../../memory/main.ts'),
    },
    outdir: folder,
    outExtension: { '.js': '.cjs' },
    bundle: true,
    platform: 'node',
    target: 'node20',
    format: 'cjs',
  });
  return layOutAgent({
    bundle: join(folder, 'agent.cjs'),
    memoryBundle: join(folder, 'memory.cjs'),
    resourcesDir: join(folder, 'resources'),
    nodePath: process.execPath,
  });
}

export interface ModelRound {
  thinking?: string;
  text?: string;
  tools?: { name: string; args: object }[];
  /** Leaves the stream open after sending the content. */
  hangs?: boolean;
  /** Drops the connection after sending the content. */
  breaks?: boolean;
}

export interface ScriptedModel {
  apiBase: string;
  /** Queued responses. When empty, the model replies "好的。". */
  rounds: ModelRound[];
  /** Request bodies received so far. */
  requests: { model: string; messages: { role: string; content: string }[] }[];
  close(): Promise<void>;
}

/** Starts a chat-completions server that replies with the responses queued by the test. */
export async function startScriptedModel(): Promise<ScriptedModel> {
  const rounds: ModelRound[] = [];
  const requests: ScriptedModel['requests'] = [];
  const server = createServer(async (request, response) => {
    let body = '';
    for await (const chunk of request) body += chunk;
    requests.push(JSON.parse(body) as ScriptedModel['requests'][number]);
    response.writeHead(200, { 'content-type': 'text/event-stream' });
    streamRound(response, rounds.shift() ?? { text: '好的。' });
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  return {
    apiBase: `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`,
    rounds,
    requests,
    close: () =>
      new Promise((resolve) => {
        server.close(() => resolve());
        server.closeAllConnections();
      }),
  };
}

function streamRound(response: ServerResponse, round: ModelRound): void {
  const send = (delta: object, finish: string | null = null) =>
    response.write(`data: ${JSON.stringify({ choices: [{ index: 0, delta, finish_reason: finish }] })}\n\n`);
  // Stream in small chunks like a real model.
  for (const piece of round.thinking?.match(/.{1,3}/gs) ?? []) send({ reasoning_content: piece });
  for (const piece of round.text?.match(/.{1,3}/gs) ?? []) send({ content: piece });
  round.tools?.forEach(({ name, args }, index) => {
    // Some models restart their call IDs in each response.
    send({ tool_calls: [{ index, id: `call_${index}`, function: { name, arguments: '' } }] });
    for (const piece of JSON.stringify(args).match(/.{1,8}/gs) ?? []) {
      send({ tool_calls: [{ index, function: { arguments: piece } }] });
    }
  });
  if (round.hangs) return;
  if (round.breaks) return void response.write('data: {"choi', () => response.destroy());
  send({}, round.tools ? 'tool_calls' : 'stop');
  response.end('data: [DONE]\n\n');
}

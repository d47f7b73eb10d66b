import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { build } from 'esbuild';
import { layOutAgent } from '../layout.ts';

/** Builds the agent and lays it out below the folder; answers the path of its program. */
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
  /** Leaves the answer open after this much. */
  hangs?: boolean;
  /** Breaks the connection after this much. */
  breaks?: boolean;
}

export interface ScriptedModel {
  apiBase: string;
  /** What the next calls answer, in order; without any the model says "好的。". */
  rounds: ModelRound[];
  /** The bodies of the calls so far. */
  requests: { model: string; messages: { role: string; content: string }[] }[];
  close(): Promise<void>;
}

/** A model in the usual chat-completions form that answers what the test laid ready. */
export async function startScriptedModel(): Promise<ScriptedModel> {
  const rounds: ModelRound[] = [];
  const requests: ScriptedModel['requests'] = [];
  const server = createServer(async (request, response) => {
    let body = '';
    for await (const chunk of request) body += chunk;
    requests.push(JSON.parse(body) as ScriptedModel['requests'][number]);
    response.writeHead(200, { 'content-type': 'text/event-stream' });
    answer(response, rounds.shift() ?? { text: '好的。' });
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

function answer(response: ServerResponse, round: ModelRound): void {
  const send = (delta: object, finish: string | null = null) =>
    response.write(`data: ${JSON.stringify({ choices: [{ index: 0, delta, finish_reason: finish }] })}\n\n`);
  // In small pieces, as a model streams.
  for (const piece of round.thinking?.match(/.{1,3}/gs) ?? []) send({ reasoning_content: piece });
  for (const piece of round.text?.match(/.{1,3}/gs) ?? []) send({ content: piece });
  round.tools?.forEach(({ name, args }, index) => {
    // Some models number their calls anew in each answer.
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

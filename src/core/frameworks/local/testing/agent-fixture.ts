/*
 * Sets up an agent process for tests, with its own temporary folder, a scripted model and a client
 * that talks to it over stdio. The configuration is written before the process starts, and the
 * fixture is returned without waiting for a connection. Stream frames are handed to listeners by
 * request id. A test can kill and restart the agent while the client, the model and the folders
 * stay, and has to call `close` at the end to free them.
 */
import { spawn, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { AGENT_CONFIG_FILE, AGENT_ENV_FILE, AGENT_SESSIONS_DIR } from '#shared/agent/agent-files';
import { programCommand } from '#shared/agent/program-command';
import { encodeFrame } from '#shared/lib/frame-codec';
import { installTestAgent, startScriptedModel, type ScriptedModel } from '../../../../../dev/agent/testing/programs.ts';
import { RezuveVovizClient } from '../link/client.ts';
import type { E2aResponseFrame } from '../link/frames.ts';
import { StdioTransport, type AgentAttachment } from '../link/transport.ts';

const TOKEN = 'e2a_test';

/** The real agent program with a scripted model, and a client connected to its stdio. */
export interface AgentFixture {
  /**
   * After `kill` this still returns the exited process, until `start` replaces it.
   */
  getAgent(): AgentAttachment | undefined;
  client: RezuveVovizClient;
  /** Listens to the stream frames of one request. */
  listen(requestId: string, listener: (frame: E2aResponseFrame) => void): void;
  model: ScriptedModel;
  workspace: string;
  sessionsDir: string;
  projectDir: string;
  /** Kills the agent with SIGKILL. */
  kill(): Promise<void>;
  /**
   * Doesn't stop a running agent. Call `kill` first, because the fixture keeps track of only the
   * latest process.
   */
  start(): void;
  close(): Promise<void>;
}

export async function startAgentFixture(): Promise<AgentFixture> {
  const root = await mkdtemp(join(tmpdir(), 'local-agent-'));
  const workspace = join(root, 'workspace');
  const projectDir = join(root, 'project');
  await Promise.all([workspace, projectDir].map((folder) => mkdir(folder)));
  const [program, model] = await Promise.all([installTestAgent(root), startScriptedModel()]);
  // Written after the model has started, because its address is known only then, and before the
  // agent is spawned in this folder.
  await writeFile(join(workspace, AGENT_ENV_FILE), `API_BASE="${model.apiBase}"\nMODEL_NAME="small"\n`);
  await writeFile(join(workspace, AGENT_CONFIG_FILE), 'permissions:\n  enabled: false\n');

  let child: ChildProcess | undefined;
  // Reads the variable on each call, so the transport gets the new process after a restart.
  const getAgent = () => child && { child, token: TOKEN };
  // Holds one listener per request: listening again with the same id replaces the earlier one.
  // Frames of other requests are dropped.
  const listeners = new Map<string, (frame: E2aResponseFrame) => void>();
  const client = new RezuveVovizClient({
    createTransport: (events) => new StdioTransport({ log: { warn: () => undefined }, getAgent }, events),
    onConnect: () => undefined,
    onDisconnect: () => undefined,
    onStreamEvent: (frame) => listeners.get(frame.requestId)?.(frame),
  });
  const start = () => {
    child = spawn(...programCommand(program, ['--desktop-run-agent', '--desktop-secrets-stdin']), { cwd: workspace });
    // The agent receives the same token here that `getAgent` gives to the transport, so both sides
    // must use this constant.
    child.stdin!.write(encodeFrame({ e2aToken: TOKEN }));
  };
  const kill = async () => {
    // A process that has already ended won't emit `exit` again, and waiting for it would never
    // finish. This also makes a second `kill` harmless.
    if (!child || child.exitCode !== null || child.signalCode !== null) return;
    child.kill('SIGKILL');
    await once(child, 'exit');
  };
  start();
  return {
    getAgent,
    client,
    listen: (requestId, listener) => void listeners.set(requestId, listener),
    model,
    workspace,
    sessionsDir: join(workspace, AGENT_SESSIONS_DIR),
    projectDir,
    kill,
    start,
    async close() {
      client.disconnect();
      // Waits for the exit before the folder is removed, since the agent runs inside it and could
      // still write there.
      await kill();
      await model.close();
      await rm(root, { recursive: true, force: true });
    },
  };
}

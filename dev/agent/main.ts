/*
 * Starts the process as the agent or as the gateway, depending on a command-line flag. Both roles
 * read frames from stdin and take the first one as the secrets; without it the process exits with
 * code 1. The agent creates its server from the secrets, then needs an auth frame with the same
 * token before it handles requests from stdin. Depending on the secrets, the same server also
 * answers on a pipe and on a WebSocket.
 */
import { dirname, join, relative } from 'node:path';
import { AGENT_PACKAGED_RESOURCES, AGENT_PROGRAM } from '#shared/agent/agent-files';
import { AgentServer, type RequestEnvelope } from './agent-server.ts';
import { servePipe } from './channel.ts';
import { gatewayAt } from './cron-tool.ts';
import { readDialect } from './dialect.ts';
import { frameWriter, readFrames } from './frames.ts';
import { runGateway } from './gateway.ts';
import { log } from './log.ts';
import { startMemory } from './memory.ts';
import { isAuthFrame, isSecrets } from './secrets.ts';
import { readBuiltinRules, updateConfigFile } from './settings.ts';
import { serveWebSocket } from './web-socket.ts';

const workspace = process.cwd();
/**
 * Applies the relative path between program and resources to the folder of the running script, so
 * the result doesn't depend on the working directory.
 */
const packagedResources = join(dirname(process.argv[1]!), relative(dirname(AGENT_PROGRAM), AGENT_PACKAGED_RESOURCES));

/**
 * The return type `never` lets TypeScript narrow `frame` after a failed check.
 */
function exitWithError(reason: string): never {
  log(reason);
  process.exit(1);
}

/**
 * The returned handler keeps its state in these variables: no server yet, then waiting for
 * authentication, then serving.
 */
function runAgent(): (frame: unknown) => void {
  updateConfigFile(workspace, packagedResources);
  const send = frameWriter(process.stdout);
  const dialect = readDialect(packagedResources);
  let token = '';
  let server: AgentServer | undefined;
  let isAuthenticated = false;
  return (frame) => {
    if (!server) {
      if (!isSecrets(frame)) exitWithError('agent: no secrets frame');
      token = frame.e2aToken;
      // This dialect acknowledges the secrets, while the usual one acknowledges the auth frame.
      if (dialect === 'alternate') send({ type: 'event', event: 'connection.ack' });
      server = new AgentServer({
        workspace,
        rules: readBuiltinRules(packagedResources),
        proxyKey: frame.proxyKey ?? '',
        askGateway: gatewayAt(frame.pipes?.cron, token),
        expertPipe: frame.pipes?.expertRepo,
        dialect,
      });
      if (frame.ostrum) startMemory(frame.ostrum.serviceToken);
      if (frame.pipes?.agentE2a) serveOtherProcesses(server, frame.pipes.agentE2a, token);
      // Without a stated transport, stdin and stdout are the only client channel besides the pipe.
      if ((frame.e2aTransport ?? 'stdio') !== 'stdio') {
        const port = Number(process.argv[process.argv.indexOf('--port') + 1]);
        serveWebSocket(port, (request, reply) => void server!.handle(request as RequestEnvelope, reply, dialect));
      }
    } else if (isAuthFrame(frame)) {
      if (frame.token !== token) exitWithError('agent: wrong token');
      if (dialect === 'usual') send({ type: 'event', event: 'connection.ack' });
      isAuthenticated = true;
    } else if (isAuthenticated) {
      const request = frame as RequestEnvelope;
      // As a library inside the agent might print it, right between two frames.
      if (dialect === 'alternate' && request.method === 'chat.send') process.stdout.write('Warning: stray\n');
      void server.handle(request, send, dialect);
    } else {
      exitWithError('agent: request before authentication');
    }
  };
}

/** Serves the gateway, which runs its jobs here. A client's turns are stopped when it disconnects. */
function serveOtherProcesses(server: AgentServer, pipe: string, token: string): void {
  servePipe(pipe, token, (send) => {
    const requests: RequestEnvelope[] = [];
    return {
      onFrame(frame) {
        // Kept per connection, so that `onClose` stops the turns of this client and leaves those
        // of others running.
        requests.push(frame as RequestEnvelope);
        void server.handle(frame as RequestEnvelope, send);
      },
      onClose() {
        for (const { request_id, session_id = '' } of requests) void server.stop(session_id, request_id);
      },
    };
  });
}

function runScheduler(): (frame: unknown) => void {
  let isServing = false;
  return (frame) => {
    // Later frames are ignored, so the gateway starts only once.
    if (isServing) return;
    if (!isSecrets(frame)) exitWithError('gateway: no secrets frame');
    isServing = true;
    runGateway(frame, workspace, readDialect(packagedResources));
  };
}

// The agent role wins if both flags are given.
if (process.argv.includes('--desktop-run-agent')) readFrames(process.stdin, runAgent());
else if (process.argv.includes('--desktop-run-gateway')) readFrames(process.stdin, runScheduler());
else exitWithError('usage: --desktop-run-agent | --desktop-run-gateway, with --desktop-secrets-stdin');

// stdin closes when the desktop app exits.
process.stdin.on('end', () => process.exit(0));

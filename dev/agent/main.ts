import { dirname, join, relative } from 'node:path';
import { AGENT_PACKAGED_RESOURCES, AGENT_PROGRAM } from '#shared/agent-files';
import { AgentServer, type RequestEnvelope } from './agent-server.ts';
import { frameWriter, readFrames } from './frames.ts';
import { runGateway } from './gateway.ts';
import { log } from './log.ts';
import { isAuthFrame, isSecrets, type Secrets } from './secrets.ts';
import { readBuiltinRules, updateConfigFile } from './settings.ts';

const workspace = process.cwd();

function refuse(reason: string): never {
  log(reason);
  process.exit(1);
}

function runAgent(): (frame: unknown) => void {
  const packagedResources = join(
    dirname(process.argv[1]!),
    relative(dirname(AGENT_PROGRAM), AGENT_PACKAGED_RESOURCES),
  );
  updateConfigFile(workspace, packagedResources);
  const send = frameWriter(process.stdout);
  let secrets: Secrets | undefined;
  let server: AgentServer | undefined;
  return (frame) => {
    if (!secrets) {
      if (!isSecrets(frame)) refuse('agent: no secrets frame');
      secrets = frame;
    } else if (isAuthFrame(frame)) {
      if (frame.token !== secrets.e2aToken) refuse('agent: wrong token');
      server ??= new AgentServer({
        workspace,
        rules: readBuiltinRules(packagedResources),
        proxyKey: secrets.proxyKey ?? '',
        send,
      });
      send({ type: 'event', event: 'connection.ack' });
    } else if (server) {
      void server.handle(frame as RequestEnvelope);
    } else {
      refuse('agent: request before authentication');
    }
  };
}

function runScheduler(): (frame: unknown) => void {
  let isServing = false;
  return (frame) => {
    if (isServing) return;
    if (!isSecrets(frame)) refuse('gateway: no secrets frame');
    isServing = true;
    runGateway(frame);
  };
}

if (process.argv.includes('--desktop-run-agent')) readFrames(process.stdin, runAgent());
else if (process.argv.includes('--desktop-run-gateway')) readFrames(process.stdin, runScheduler());
else refuse('usage: --desktop-run-agent | --desktop-run-gateway, with --desktop-secrets-stdin');

// Without its desktop nobody could reach this process any more.
process.stdin.on('end', () => process.exit(0));

import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { Agent } from './agent.ts';
import { type Fields, readFrames, writeFrame } from './frames.ts';
import { startGateway } from './gateway.ts';

/**
 * A second simulated agent with its gateway. It shares no code with the application, and takes another form than the
 * development agent wherever the protocol leaves a choice.
 */
const workspace = process.env.REZUVEVOVIZ_WORKSPACE!;
let agent: Agent | undefined;

/** The first frame holds the secrets. */
function receive(frame: Fields): void {
  if (agent) agent.receive(frame);
  else if (process.argv.includes('--desktop-run-gateway')) startGateway(workspace, frame);
  else agent = new Agent(workspace, String(frame.e2aToken), (reply) => writeFrame(process.stdout, reply));
}

writeFileSync(join(workspace, 'config.version'), '2.4\n');
void readFrames(process.stdin, receive).then(() => agent && process.exit());

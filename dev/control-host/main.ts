// Stands in for the desktop-control host. It issues client tokens, but controls nothing.
import { parseArgs } from 'node:util';
import { pipePathOf } from '#shared/desktop/control-host';
import { HostFiles } from './host-files.ts';
import { HOST_PROTOCOL, runHost } from './host.ts';

const files = new HostFiles(__dirname);
const { values } = parseArgs({
  options: {
    probe: { type: 'boolean' },
    'enable-child-sessions': { type: 'boolean' },
    host: { type: 'boolean' },
    pipe: { type: 'string' },
    'owner-pid': { type: 'string' },
  },
});

function probe(): void {
  const report = {
    ok: true,
    rdpEnabled: true,
    singleSessionPerUser: true,
    termServiceRunning: true,
    currentSessionId: 1,
    interactiveSessions: 1,
    mstscPath: null,
    childSessionsEnabled: files.events('child-sessions-enabled').length > 0,
    hostProtocol: HOST_PROTOCOL,
    multiSessionHint: 'unknown',
  };
  console.log(`probing\n${JSON.stringify(report)}\ndone`);
  if (files.mode === 'probe-fails') process.exitCode = 1;
}

if (values.probe) {
  probe();
} else if (values['enable-child-sessions']) {
  files.record('child-sessions-enabled');
} else if (values.host && values.pipe && values['owner-pid']) {
  void runHost(files, pipePathOf(values.pipe), Number(values['owner-pid']));
} else {
  console.error('Usage: --probe | --enable-child-sessions | --host --pipe NAME --owner-pid PID');
  process.exitCode = 2;
}

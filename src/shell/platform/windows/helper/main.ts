// Shows the tray icon and notifications, or one file dialog. Each needs a process whose main thread handles Windows'
// messages, which would block the core's event loop. Also finds and runs proxy scripts, over which Windows may take
// minutes.
import { writeSync } from 'node:fs';
import { Socket } from 'node:net';
import { isMainThread } from 'node:worker_threads';
import { createDialogOwner } from '../native/dialog-owner.ts';
import { showFileDialog } from '../native/file-dialog.ts';
import { disableScaling } from '../native/message-window.ts';
import { detectProxyScript } from '../native/proxy-script.ts';
import { listMainWindows } from '../native/windows.ts';
import { forwardInput, readInput } from './input.ts';
import type { HelperTask } from './protocol.ts';
import { answerProxies } from './proxies.ts';
import { runTray } from './tray.ts';

function run(task: Extract<HelperTask, { tray: unknown } | { dialog: unknown }>): void {
  disableScaling();
  if ('tray' in task) return runTray(task.tray);
  const owner = createDialogOwner(listMainWindows().get(task.dialog.windowPid ?? 0) ?? 0);
  readInput(owner);
  writeSync(1, JSON.stringify(showFileDialog(owner, task.dialog)));
}

if (isMainThread) {
  const task = JSON.parse(process.argv[2]!) as HelperTask;
  if ('answersProxies' in task) {
    answerProxies();
  } else if ('detectsProxyScript' in task) {
    new Socket({ fd: 0 }).on('close', () => process.kill(process.pid)).resume();
    writeSync(1, (await detectProxyScript()) ?? '');
    process.exit(0);
  } else {
    run(task);
    process.exit(0);
  }
} else {
  await forwardInput();
}

import { spawn } from 'node:child_process';

/** systemd-inhibit runs "cat", which exits when its input closes. That also happens if the application is killed. */
export function preventSleep(signal: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    const reason = ['--what=idle:sleep', '--who=PelvoDevu', '--why=保持唤醒'];
    const blocker = spawn('systemd-inhibit', [...reason, 'cat'], { stdio: ['pipe', 'ignore', 'ignore'] });
    // The process may already have exited when its input is closed.
    blocker.stdin.on('error', () => undefined);
    blocker.once('error', reject);
    blocker.once('exit', (code) => {
      if (signal.aborted) resolve();
      else reject(new Error(`systemd-inhibit ended with code ${code}`));
    });
    signal.addEventListener('abort', () => blocker.stdin.end(), { once: true });
  });
}

/**
 * Keeps this process alive on a request to stop, and passes the request on to the child. On Windows the console sends
 * it to the child as well, and `kill` would end the child before it has cleaned up.
 */
export function forwardSignals(child) {
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) {
    process.on(signal, () => process.platform !== 'win32' && child.kill(signal));
  }
}

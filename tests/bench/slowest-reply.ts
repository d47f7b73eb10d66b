/**
 * Returns an expression that runs the statements in the page and evaluates to the core's slowest reply meanwhile. The
 * core can't reply while its event loop is blocked, so this is an upper bound of the longest block.
 */
export const slowestReply = (work: string) => `(async () => {
  let slowest = 0;
  let isDone = false;
  const pings = (async () => {
    while (!isDone) {
      const from = performance.now();
      await zarn.app.getVersion();
      slowest = Math.max(slowest, performance.now() - from);
    }
  })();
  ${work}
  isDone = true;
  await pings;
  return slowest;
})()`;

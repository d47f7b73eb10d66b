import type { AreaHandlers } from '#shared/bridge/contract';
import type { EmbeddedBrowser, EmbeddedPartition } from '#shell';

/** Opens pages in the partitions that the core knows, and in no other. */
export function createEmbeddedHandlers(
  browser: EmbeddedBrowser,
  partitions: EmbeddedPartition[],
): AreaHandlers<'embedded'> {
  return {
    open(name) {
      const partition = partitions.find((each) => each.name === name);
      if (!partition) throw new Error(`unknown partition ${name}`);
      return browser.open(partition);
    },
  };
}

import type { AreaHandlers } from '#shared/bridge/contract';
import type { EmbeddedBrowser, EmbeddedPartition } from '#shell';

/** Opens embedded pages, in the given partitions only. */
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

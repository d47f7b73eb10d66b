import type { AreaHandlers } from '#shared/bridge/contract';
import { isPreviewWebviewPartition } from '#shared/browser/partitions';
import type { EmbeddedBrowser, EmbeddedPartition } from '#shell';
import { createPreviewPartition } from './preview-partition.ts';

/** Opens embedded pages, in the given partitions and those of the in-app browser only. */
export function createEmbeddedHandlers(
  browser: EmbeddedBrowser,
  partitions: EmbeddedPartition[],
): AreaHandlers<'embedded'> {
  return {
    open(name) {
      if (isPreviewWebviewPartition(name)) return browser.open(createPreviewPartition(name));
      const partition = partitions.find((each) => each.name === name);
      if (!partition) throw new Error(`unknown partition ${name}`);
      return browser.open(partition);
    },
  };
}

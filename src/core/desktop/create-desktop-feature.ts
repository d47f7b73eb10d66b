import type { Feature } from '#core/base';
import type { EmbeddedPartition } from '#shell';
import { createEmbeddedHandlers } from './embedded/handlers.ts';
import type { Desktop } from './window/desktop.ts';

/** The desktop itself opens before the features exist and closes before them, so this only adds its handlers. */
export function createDesktopFeature(
  { shell, handlers, userAreas, notifications, prefs }: Desktop,
  partitions: EmbeddedPartition[],
) {
  return {
    handlers: { window: handlers, embedded: createEmbeddedHandlers(shell.embedded, partitions) },
    userAreas: [...userAreas, notifications, prefs],
  } satisfies Feature;
}

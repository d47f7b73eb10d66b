import { AstTreeBuilder, IDefinedNamesService } from '@univerjs/preset-sheets-core';
import type { Injector } from '@univerjs/presets';

/**
 * The grid keeps a compiled copy of every formula by its text and cell, with what the names in it stood for. After a
 * change of a name it only updates the copies that are in use, so a formula typed again into its old cell, for instance
 * above an inserted row, would be computed with the old range.
 */
export function followNames(services: Injector): void {
  const { cacheService } = services.get(AstTreeBuilder);
  services.get(IDefinedNamesService).update$.subscribe(() => cacheService.clearCompiled());
}

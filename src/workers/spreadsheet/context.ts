import type { CellSource } from '#shared/workbook/drawings/series';
import type { ThemePalette } from '#shared/workbook/theme';
import type { StyleRegistry } from './style-registry.ts';

/** What all sheets of one workbook share. */
export interface ParseContext extends CellSource {
  palette: ThemePalette;
  registry: StyleRegistry;
}

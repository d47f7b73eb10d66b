import type { Workbook } from '#shared/workbook/model';
import type { ThemePalette } from '#shared/workbook/theme';
import type { StyleRegistry } from './style-registry.ts';

/** What all sheets of one workbook share. */
export interface ParseContext {
  workbook: Workbook;
  palette: ThemePalette;
  registry: StyleRegistry;
}

import { operation } from './define.ts';

export type PlantUmlResult = { ok: true; svg: string } | { ok: false; reason: 'network' | 'error' | 'no-server' };

export const diagrams = {
  /** Asks the configured PlantUML server to draw the source. The SVG is returned as it came, not sanitised. */
  fetchPlantUmlSvg: operation<(source: string) => Promise<PlantUmlResult>>(),
};

import { defineArguments, text } from './define.ts';

export const diagrams = defineArguments('diagrams', () => ({
  fetchPlantUmlSvg: [text],
}));

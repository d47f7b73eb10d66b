import { defineArguments, optionalText, texts } from './define.ts';

export const models = defineArguments('models', () => ({
  setCatalog: [texts, optionalText],
}));

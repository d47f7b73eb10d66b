import { defineArguments, optionalFlag, text, texts } from './define.ts';

export const window = defineArguments('window', () => ({
  toggleMaximize: [optionalFlag],
  finishPick: [text, texts],
  keepDockState: [text],
}));

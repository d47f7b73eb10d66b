import { defineArguments, flag, optionalFlag, text, texts } from './define.ts';

export const window = defineArguments('window', () => ({
  toggleMaximize: [optionalFlag],
  setUnsavedChanges: [flag],
  noteUnsavedDocuments: [texts],
  finishPick: [text, texts],
  keepDockState: [text],
}));

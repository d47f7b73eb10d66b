import { defineArguments, flag, text } from './define.ts';

export const skills = defineArguments('skills', () => ({
  getDetail: [text],
  install: [text],
  uninstall: [text],
  setEnabled: [text, flag],
}));

import { defineArguments, optionalFlag } from './define.ts';

export const window = defineArguments('window', () => ({
  toggleMaximize: [optionalFlag],
}));

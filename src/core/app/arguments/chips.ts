import { defineArguments } from './define.ts';
import { columnQuery } from './skills.ts';

export const chips = defineArguments('chips', () => ({
  queryColumn: [columnQuery()],
}));

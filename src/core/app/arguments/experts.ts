import * as z from 'zod/mini';
import { defineArguments, optionalText, text } from './define.ts';
import { columnQuery } from './skills.ts';

export const experts = defineArguments('experts', () => ({
  list: [z.optional(z.literal('local'))],
  localAvatar: [text, text, optionalText],
  queryColumn: [columnQuery()],
  queryTeamColumn: [columnQuery()],
  memberAvatars: [text],
  memberRoster: [text],
  install: [text],
  load: [text, text, z.optional(z.enum(['agent', 'team']))],
  unload: [text],
  getTeamSnapshot: [text],
  getTeamHistory: [text],
}));

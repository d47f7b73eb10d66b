import { defineArguments, folderOwner, text } from './define.ts';

export const review = defineArguments('review', () => ({
  getDiff: [folderOwner],
  listBranches: [folderOwner],
  switchBranch: [folderOwner, text],
  watch: [folderOwner],
  unwatch: [text],
}));

import { expect, test } from 'vitest';
import { findCaller } from './find-caller.ts';

const FOLDERS: Record<string, string> = { alone: '/alone', a: '/project', b: '/project' };
const open = (address: string) => `node "/skills/browser-cli.mjs" open --url "${address}"`;

test.each<[string, string | undefined, Record<string, string[] | undefined>, object]>([
  ['the only task that runs', 'a', { a: [] }, { folder: '/elsewhere' }],
  ['the task of the folder', 'alone', { alone: [], a: [open('http://x')] }, { folder: '/alone' }],
  [
    'the command, in a shared folder',
    'b',
    { a: [open('http://x')], b: ['ls', open('http://y')] },
    { folder: '/project' },
  ],
  ['the command, in a folder of no task', 'a', { a: [open('http://y')], b: [open('http://x')] }, { folder: '/skills' }],
  ['nothing, if two commands are the same', undefined, { a: [open('http://y')], b: [open('http://y')] }, {}],
  [
    'nothing, if it may be a scheduled run, and not the task whose similar command waits for an approval',
    undefined,
    { a: [open('http://x')], b: undefined },
    { folder: '/project' },
  ],
  ['the same command, beside a scheduled run', 'a', { a: [open('http://y')], b: undefined }, { folder: '/project' }],
  [
    'being the only scheduled run, if no task runs the program',
    'b',
    { a: ['ls'], b: undefined },
    { folder: '/project' },
  ],
  ['nothing, for another program', undefined, { a: ['ls'], b: ['ls'] }, { folder: '/project' }],
])('the caller is known by %s', async (_name, caller, calls, process) => {
  const deps = {
    runningConversations: () => Object.keys(calls),
    taskFolder: async (id: string) => FOLDERS[id],
    isSameFolder: (one: string, other: string) => one === other,
    openCalls: (id: string) => calls[id],
  };
  const command = ['browser-cli', 'open', '--url', 'http://y'];
  expect(await findCaller(deps, { command, ...process })).toBe(caller);
});

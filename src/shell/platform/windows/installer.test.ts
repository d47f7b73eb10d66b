/*
 * Tests the installer's launch with a fake execute function that records each call and answers
 * with the given codes.
 */
import { expect, test } from 'vitest';
import { launchInstaller } from './installer.ts';
import type { Execution } from './native/execute.ts';

test('starts the installer elevated, and again while a virus scanner holds it', async () => {
  const launch = { path: 'C:\\Setup 1.exe', installDir: 'D:\\My Apps\\', kind: 'full' } as const;
  const executions: Execution[] = [];
  const answering = (codes: number[]) => async (execution: Execution) => {
    executions.push(execution);
    return { code: codes.shift()!, pid: 42 };
  };
  // Code 32 leads to a second try after a real delay; code 0 then returns the process id.
  expect(await launchInstaller(launch, answering([32, 0]))).toBe(42);
  // A single backslash would escape the closing quote.
  const parameters = '"/UPDATE" "/KIND=full" "/INSTDIR=D:\\My Apps\\\\"';
  const execution = { file: 'C:\\Setup 1.exe', parameters, isElevated: true };
  expect(executions).toEqual([execution, execution]);
  // 1223 isn't a code for a file in use, so the first attempt already throws.
  await expect(launchInstaller(launch, answering([1223]))).rejects.toThrow('INSTALL_LAUNCH_ERROR:{"code":1223,');
});

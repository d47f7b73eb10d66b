import { expect, test } from 'vitest';
import { checkOnDrive } from './drive-checks.ts';

test('a drive that does not answer gets one call at a time, and later calls are dropped', async () => {
  const started: string[] = [];
  let answer = () => {};
  const hanging = new Promise<void>((resolve) => (answer = resolve));
  const check = (name: string) =>
    checkOnDrive(`/projects/${name}`, async () => void (started.push(name), await hanging), 20);
  const results = await Promise.allSettled(['a', 'b', 'c'].map(check));
  expect(results.map(({ status }) => status)).toEqual(['rejected', 'rejected', 'rejected']);
  expect(started).toEqual(['a']);
  answer();
  expect(await checkOnDrive('/projects/d', async () => 'there')).toBe('there');
  expect(started).toEqual(['a']);
});

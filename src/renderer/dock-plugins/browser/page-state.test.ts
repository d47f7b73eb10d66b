import { expect, test } from 'vitest';
import { BLANK_PAGE, readPageEvent } from './page-state.ts';

test.each([
  ['ConnectionAborted', true, 'failed'],
  ['ERR_FILE_NOT_FOUND', true, 'missing'],
  ['Aborted', true, undefined],
  ['ConnectionRefused', false, undefined],
])('a load that fails with %s, in the main frame: %s', (errorDescription, isMainFrame, status) => {
  const event = { type: 'fail', errorDescription, isMainFrame, url: 'http://a/' } as const;
  expect(readPageEvent(event, BLANK_PAGE).state?.status).toBe(status);
});

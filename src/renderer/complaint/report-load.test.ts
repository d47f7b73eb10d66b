import { expect, test } from 'vitest';
import { FRESH_LOADING, type ReportLoadEvent, reduceReportLoad } from './report-load.ts';

const REFUSED = { type: 'fail', errorDescription: 'ConnectionRefused' } as const;

test.each<[string, ReportLoadEvent[], string]>([
  ['a page that loads', [{ type: 'start' }, { type: 'dom-ready' }, { type: 'finish' }], 'ready'],
  ['a page that never answers', [{ type: 'timeout' }], 'failed 加载超时'],
  ['a time-out after the page was there', [{ type: 'dom-ready' }, { type: 'timeout' }], 'ready'],
  [
    'a refused connection, whose error page loads',
    [REFUSED, { type: 'dom-ready' }, { type: 'finish' }],
    'failed ConnectionRefused',
  ],
  ['a time-out after a failure', [REFUSED, { type: 'timeout' }], 'failed ConnectionRefused'],
  ['a frame that fails inside the page', [{ type: 'dom-ready' }, { ...REFUSED, isMainFrame: false }], 'ready'],
  ['a load that gives way to another', [{ type: 'fail', errorDescription: 'Aborted' }], 'loading'],
  ['a crash, then late news', [{ type: 'gone' }, { type: 'dom-ready' }], 'failed 举报页面进程异常退出'],
  ['another try after a crash', [{ type: 'gone' }, { type: 'navigate' }, { type: 'finish' }], 'ready'],
  ['a page that leads to its next one', [{ type: 'finish' }, { type: 'start' }], 'ready'],
])('%s', (_what, events, shown) => {
  const load = events.reduce((snapshot, event) => reduceReportLoad(snapshot, event).snapshot, FRESH_LOADING);
  expect(`${load.status} ${load.failure}`.trim()).toBe(shown);
});

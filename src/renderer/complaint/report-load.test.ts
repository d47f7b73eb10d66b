import { expect, test } from 'vitest';
import { FRESH_LOADING, type ReportLoadEvent, reduceReportLoad } from './report-load.ts';

const REFUSED = { type: 'fail', errorDescription: 'ConnectionRefused' } as const;

test.each<[string, ReportLoadEvent[], string]>([
  ['a page that loads', [{ type: 'start' }, { type: 'dom-ready' }, { type: 'finish' }], 'ready'],
  ['a page that never responds', [{ type: 'timeout' }], 'failed 加载超时'],
  ['a timeout after the DOM is ready', [{ type: 'dom-ready' }, { type: 'timeout' }], 'ready'],
  [
    'a refused connection, whose error page loads',
    [REFUSED, { type: 'dom-ready' }, { type: 'finish' }],
    'failed ConnectionRefused',
  ],
  ['a timeout after a failure', [REFUSED, { type: 'timeout' }], 'failed ConnectionRefused'],
  ['a frame that fails inside the page', [{ type: 'dom-ready' }, { ...REFUSED, isMainFrame: false }], 'ready'],
  ['a load superseded by another', [{ type: 'fail', errorDescription: 'Aborted' }], 'loading'],
  ['a late event after a crash', [{ type: 'gone' }, { type: 'dom-ready' }], 'failed 举报页面进程异常退出'],
  ['a retry after a crash', [{ type: 'gone' }, { type: 'navigate' }, { type: 'finish' }], 'ready'],
  ['a navigation within a loaded page', [{ type: 'finish' }, { type: 'start' }], 'ready'],
])('%s', (_what, events, shown) => {
  const load = events.reduce((snapshot, event) => reduceReportLoad(snapshot, event).snapshot, FRESH_LOADING);
  expect(`${load.status} ${load.failure}`.trim()).toBe(shown);
});

export type ReportLoadEvent =
  | { type: 'navigate' | 'start' | 'dom-ready' | 'finish' | 'gone' | 'timeout' }
  | { type: 'fail'; errorDescription?: string; isMainFrame?: boolean };

export interface ReportLoad {
  status: 'loading' | 'ready' | 'failed';
  failure: string;
  domReady: boolean;
  mainFrameFailed: boolean;
}

export interface ReportLoadTransition {
  snapshot: ReportLoad;
  timer: 'arm' | 'clear' | 'none';
  ignored: boolean;
}

export const FRESH_LOADING: ReportLoad = { status: 'loading', failure: '', domReady: false, mainFrameFailed: false };
const FRESH_READY: ReportLoad = { status: 'ready', failure: '', domReady: true, mainFrameFailed: false };
/** The browser's error for a load that was superseded by another navigation. */
const ABORTED = 'Aborted';

/** Returns the next load state and what to do with the load timer. */
export function reduceReportLoad(load: ReportLoad, event: ReportLoadEvent): ReportLoadTransition {
  const stay = (timer: 'clear' | 'none' = 'none', ignored = false) => ({ snapshot: load, timer, ignored });
  const move = (snapshot: ReportLoad, timer: 'arm' | 'clear') => ({ snapshot, timer, ignored: false });
  const fail = (failure: string, mainFrameFailed: boolean) =>
    move({ status: 'failed', failure, domReady: false, mainFrameFailed }, 'clear');
  switch (event.type) {
    case 'navigate':
      return move(FRESH_LOADING, 'arm');
    case 'start':
      return load.status === 'ready' ? stay() : move(FRESH_LOADING, 'arm');
    case 'dom-ready':
    case 'finish':
      if (load.mainFrameFailed) return stay('none', true);
      return load.status === 'ready' && load.domReady ? stay() : move(FRESH_READY, 'clear');
    case 'fail':
      if (event.isMainFrame === false || event.errorDescription === ABORTED) return stay('none', true);
      return fail(event.errorDescription ?? '', true);
    case 'gone':
      return fail('举报页面进程异常退出', true);
    case 'timeout':
      if (load.domReady) return move({ ...load, status: 'ready', failure: '' }, 'clear');
      return load.status === 'failed' ? stay('clear') : fail('加载超时', false);
  }
}

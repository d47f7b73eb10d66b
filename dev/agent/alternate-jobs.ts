import { type Fields, fieldsOf, itemsOf } from '#shared/lib/fields';

/** The gateway's own job, which the app must not show. */
const OWN_JOB = { id: 1, name: 'heartbeat', cron_expr: '0 3 * * *', system: true };

let lastId = 1;

export function numericId(): number {
  lastId = Math.max(lastId + 1, Date.now());
  return lastId;
}

/** The other forms of the gateway's results: missing values are null, and runs are listed from the newest. */
const REWORD: Record<string, (result: Fields) => object> = {
  'cron.job.list': ({ jobs }) => ({ jobs: [OWN_JOB, ...itemsOf(jobs).map(rewordJob)] }),
  'cron.job.get': ({ job }) => ({ job: rewordJob(fieldsOf(job)) }),
  'cron.job.create': ({ job }) => ({ job: rewordJob(fieldsOf(job)) }),
  'cron.job.update': ({ job }) => ({ job: rewordJob(fieldsOf(job)) }),
  'cron.run.list': ({ runs }) => ({ runs: itemsOf(runs).map(rewordRun).reverse() }),
};

export function rewordGatewayResult(method: string, result: object): object {
  return Object.hasOwn(REWORD, method) ? REWORD[method]!(fieldsOf(result)) : result;
}

function rewordJob({ next_run_at: _, ...job }: Fields): object {
  return { timezone: null, expired: null, delete_after_run: null, workspace_id: null, project_dir: null, ...job };
}

function rewordRun({ taskName: _, ...run }: Fields): object {
  return { finishedAt: null, summary: null, ...run };
}

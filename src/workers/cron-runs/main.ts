import { parentPort, workerData } from 'node:worker_threads';
import { type RunSelection, selectRuns } from '#shared/cron/select-runs';
import { fieldsOf } from '#shared/lib/fields';

const { frame, wanted } = workerData as { frame: Uint8Array; wanted: RunSelection };
const { payload } = fieldsOf(JSON.parse(new TextDecoder().decode(frame)));
parentPort?.postMessage(selectRuns(fieldsOf(payload).runs, wanted));

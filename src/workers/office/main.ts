import { parentPort, workerData } from 'node:worker_threads';
import { formatSlowCall, setSlowSyncSink } from '#core/base';
import type { OfficeWorkerData, OfficeWorkerRequest } from '#shared/files/office-messages';
import { createOfficeTools } from '#shell/platform/create-office';
import { ConversionQueue } from './conversion-queue.ts';
import { ConversionService } from './conversion-service.ts';
import { defaultConverterProbe } from './converter-probe.ts';
import { PdfCache } from './pdf-cache.ts';
import { ProcessRunner } from './process-runner.ts';
import { AutomationReaper } from './reaper.ts';
import { Reporter } from './reporter.ts';

const port = parentPort!;
const { cacheDir, tempRoot } = workerData as OfficeWorkerData;

const tools = createOfficeTools();
const reporter = new Reporter((reply) => port.postMessage(reply));
const runner = new ProcessRunner(tools, reporter);
const reaper = new AutomationReaper({ tools, reporter });
const probes = {
  docx: defaultConverterProbe('docx', tools, reporter),
  pptx: defaultConverterProbe('pptx', tools, reporter),
};
const service = new ConversionService({
  tools,
  runner,
  reaper,
  reporter,
  probes,
  tempRoot,
  cache: new PdfCache(cacheDir),
});
// In a worker, `process.exit` ends only the thread.
const queue = new ConversionQueue({ service, reaper, reporter, exit: () => process.exit(0) });

setSlowSyncSink((call) => reporter.emit('warn', `slow-call ${formatSlowCall(call)}`));
port.on('message', (request: OfficeWorkerRequest) => queue.handle(request));
reporter.post({ type: 'ready' });

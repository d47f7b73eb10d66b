import { once } from 'node:events';
import { join } from 'node:path';
import { prepareDevelopment } from './application.ts';

// Started from the project's folder: opens the window, and ends with it.
const { cloud, startApplication } = await prepareDevelopment({
  buildDir: join(process.cwd(), 'build'),
  dir: join(process.cwd(), '.dev'),
});
const application = startApplication();
for (const signal of ['SIGINT', 'SIGTERM'] as const) process.on(signal, () => application.kill(signal));
const [code] = await once(application, 'exit');
await cloud.close();
process.exit(code ?? 0);

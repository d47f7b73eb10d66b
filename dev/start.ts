import { once } from 'node:events';
import { join } from 'node:path';
import { prepareDevelopment } from './application.ts';

// Run from the project root. Starts the development cloud and the app, and exits when the app does.
const { cloud, startApplication } = await prepareDevelopment({
  buildDir: join(process.cwd(), process.env.ZARN_BUILD_DIR ?? 'build'),
  dir: join(process.cwd(), '.dev'),
});
cloud.control.autoTitles = true;
const application = startApplication();
for (const signal of ['SIGINT', 'SIGTERM'] as const) process.on(signal, () => application.kill(signal));
const [code] = await once(application, 'exit');
await cloud.close();
process.exit(code ?? 0);

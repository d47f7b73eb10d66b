import { once } from 'node:events';
import { join } from 'node:path';
import { prepareDevelopment } from './application.ts';

// Runs from the build folder. Starts the development cloud and the app, and exits when the app does.
const { cloud, startApplication } = await prepareDevelopment({
  buildDir: join(import.meta.dirname, '..'),
  dir: join(import.meta.dirname, '../../.dev'),
});
cloud.control.autoTitles = true;
cloud.control.reports.hasMainTopic = true;
console.log(`The cloud, the account and the model are stand-ins that run on this computer.
To sign in, choose any access zone, accept the terms and confirm the two consent pages. No real account is needed.
To attach a real model, open 设置 > 模型服务 > 自定义.
Sample pages for the in-app browser are at ${cloud.web}
To try the phone, open ${cloud.phonePage} in any browser.`);
const driveEnv = process.env.ZARN_DRIVE_QR ? cloud.driveEnv : undefined;
if (driveEnv) console.log(`To scan the drive's QR code, open ${cloud.drivePage} in any browser.`);
// Shortcuts and auto-start must run this script too, because the app alone has no cloud to talk to.
const application = startApplication({ ZARN_LAUNCH_SCRIPT: import.meta.filename, ...driveEnv }, process.argv.slice(2));
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
  // On Windows the console signals the app as well, and `kill` would end it before it has cleaned up.
  process.on(signal, () => process.platform !== 'win32' && application.kill(signal));
}
const [code] = await once(application, 'exit');
await cloud.close();
// There is no code if a signal killed the app.
process.exit(code ?? 1);

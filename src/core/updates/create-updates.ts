import type { Feature, ZoneAddresses } from '#core/base';
import { type Broadcast, IPC } from '#shared/bridge/contract';
import { type AppUpdateDeps, AppUpdateService } from './update-service.ts';

interface UpdatesDeps extends Omit<AppUpdateDeps, 'feedUrl' | 'updatePages' | 'onChanged'> {
  addresses(): ZoneAddresses;
  broadcast: Broadcast;
}

/** Starts the periodic update check and handles the update operations of the `app` bridge area. */
export function createUpdates(deps: UpdatesDeps) {
  const service = new AppUpdateService({
    ...deps,
    feedUrl: process.env.ZARN_UPDATE_FEED_URL,
    updatePages: () => deps.addresses().updatePages,
    onChanged: (state) => deps.broadcast(IPC.app.updateChanged, state),
  });
  service.start();

  return {
    handlers: {
      app: {
        getUpdateState: () => service.getState(),
        checkUpdate: () => service.check(true),
        installUpdate: () => service.install(),
        applyUpdate: () => service.apply(),
        dismissUpdate: () => service.dismiss(),
      },
    },
    onSignIn: () => service.checkOnLogin(),
    dispose: () => service.dispose(),
  } satisfies Feature;
}

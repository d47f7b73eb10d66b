/*
 * Wires the feedback service, the complaint service and the complaint page's partition together
 * from one set of dependencies. The complaint service is shared: the `prepare` handler writes the
 * pending details into it, and the partition's script reads them back. Addresses are passed as
 * functions, so each use asks for the current ones.
 */
import { join } from 'node:path';
import type { CredentialLocker } from '#core/account';
import type { Feature, ServiceAddresses, ZoneAddresses } from '#core/base';
import { createComplainPartition } from './complaint/complain-partition.ts';
import { ComplainService } from './complaint/complain-service.ts';
import { type FeedbackDeps, FeedbackService } from './feedback-service.ts';

interface FeedbackFeatureDeps extends Pick<FeedbackDeps, 'log' | 'routes' | 'appVersion'> {
  appDir: string;
  dataDir: string;
  account: CredentialLocker;
  services: ServiceAddresses;
  addresses(): ZoneAddresses;
  /** Returns an empty string when no user is signed in. */
  uid(): string;
}

/** Holds the latest packs of logs that were sent with feedback. */
export const logPackDir = (dataDir: string) => join(dataDir, 'feedback');

/** User feedback, and the embedded page for reporting an answer. */
export function createFeedback(deps: FeedbackFeatureDeps) {
  const { log, account, services, addresses, uid } = deps;
  const feedback = new FeedbackService({
    ...deps,
    packDir: logPackDir(deps.dataDir),
    platformAgentId: () => addresses().platformAgentId,
    baseUrl: () => addresses().feedback,
  });
  const complaints = new ComplainService({
    log,
    uid,
    deviceId: () => account.getDeviceId(),
    url: () => addresses().complainCenter,
  });
  // The allowed centre URLs cover all zones and are fixed at this point, whereas `prepare` returns
  // the URL of the current zone.
  const complainPartition = createComplainPartition({
    log,
    service: complaints,
    centreUrls: Object.values(services.zones).map((zone) => zone.complainCenter),
    complainBridgePreloadPath: join(deps.appDir, 'page/complain-bridge.js'),
  });

  // `satisfies` checks the shape but keeps the inferred type of the handlers for callers.
  const feature = {
    handlers: { feedback, complain: { prepare: (complaint) => complaints.prepare(complaint) } },
  } satisfies Feature;
  return { ...feature, complainPartition };
}

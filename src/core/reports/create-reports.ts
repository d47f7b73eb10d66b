import type { Feature } from '#core/base';
import type { RoundCostPush } from '#shared/account/billing';
import { ConversationReportClient, type ConversationReportClientDeps } from './report-client.ts';

export interface ReportsDeps extends ConversationReportClientDeps {
  billing: {
    onRoundCost(handler: (cost: RoundCostPush) => void): () => void;
    setRoundSyncIdResolver(resolver: (conversationId: string, interactionId: string) => string | undefined): void;
  };
}

export function createReports({ billing, ...deps }: ReportsDeps) {
  const client = new ConversationReportClient({
    ...deps,
    invokeRspReportEnabled: process.env.ZARN_INVOKE_RSP_REPORT !== 'off',
  });
  billing.setRoundSyncIdResolver((conversationId, runId) => client.syncInteractionIdForSource(conversationId, runId));
  const unsubscribe = billing.onRoundCost((cost) => void client.sendConsumedPoints(cost));
  const stop = async () => {
    await client.waitForFinalFrames();
    client.setUser(undefined);
  };
  const feature = {
    userAreas: [{ enter: async ({ uid }) => client.setUser(uid), leave: stop }],
    onSignOut: () => client.reset(),
    dispose() {
      unsubscribe();
      return stop();
    },
  } satisfies Feature;
  return { client, ...feature };
}

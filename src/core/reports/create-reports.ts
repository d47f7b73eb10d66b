/*
 * Connects the conversation report client to billing and to the sign-in life cycle. Costs pushed
 * by billing reach the client until the feature is disposed, while the record of unfinished turns
 * is created for each user area that is entered and closed when it is left.
 */
import type { Feature, UserScope } from '#core/base';
import type { RoundCostPush } from '#shared/account/billing';
import { ConversationReportClient, type ConversationReportClientDeps } from './report-client.ts';
import { UnfinishedTurns } from './turns/unfinished-turns.ts';

export interface ReportsDeps extends ConversationReportClientDeps {
  billing: { onRoundCost(handler: (cost: RoundCostPush) => void): () => void };
}

export function createReports({ billing, ...deps }: ReportsDeps) {
  const client = new ConversationReportClient({
    ...deps,
    invokeRspReportEnabled: process.env.ZARN_INVOKE_RSP_REPORT !== 'off',
  });
  const unsubscribe = billing.onRoundCost((cost) => void client.sendConsumedPoints(cost));
  let unfinished: UnfinishedTurns | undefined;

  async function enter({ uid, root }: UserScope): Promise<void> {
    unfinished = new UnfinishedTurns(root, deps.log, () => client.reportInterruptedTurns());
    // The record is loaded before the client gets it, so the client isn't handed one that is still
    // being read.
    await unfinished.load();
    client.setUser(uid, unfinished);
  }
  async function stop(): Promise<void> {
    // The final frames are awaited first, while the client still has its user and the record is
    // open.
    await client.waitForFinalFrames();
    client.setUser(undefined);
    await unfinished?.close();
  }

  const feature = {
    userAreas: [{ enter, leave: stop }],
    onSignIn: () => client.reportInterruptedTurns(),
    onSignOut: () => client.reset(),
    dispose() {
      unsubscribe();
      return stop();
    },
  } satisfies Feature;
  return { client, ...feature };
}

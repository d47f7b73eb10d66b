import type { Page } from 'playwright-core';
import type { ZarnApi } from '#shared/bridge/contract';

declare const zarn: ZarnApi;

/** Returns everything that the signed-in user has. A new account has no text of its own, and empty lists. */
export function readAccount(page: Page) {
  return page.evaluate(async () => {
    const artifacts = await zarn.files.listConversationArtifacts();
    return {
      text: document.body.innerText,
      conversations: (await zarn.chat.listConversations()).conversations,
      turns: await zarn.chat.listOpenTurns(),
      approvals: await zarn.approvals.list(),
      tasks: await zarn.cron.list(),
      runs: await zarn.cron.listRuns(),
      workspaces: (await zarn.workspaces.list()).filter(({ kind }) => !kind),
      skills: (await zarn.skills.list()).filter(({ source }) => source !== 'builtin'),
      connectors: (await zarn.connectors.list()).filter(({ packageVersion }) => packageVersion),
      artifacts: artifacts.ok ? artifacts.entries : [],
    };
  });
}

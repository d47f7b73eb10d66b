/*
 * Builds the peers around one shared set of topics and puts them behind two servers: one for the
 * sign-in pages, one for requests and sockets. The result gives tests the peers themselves, the
 * addresses to write into an access zone, and `close` for both servers.
 */
import { type User, type Tokens, AccountPeer } from './account.ts';
import { CloudAgentPeer } from './cloud-agent.ts';
import { PhonePeer } from './phone.ts';
import { serve } from './server.ts';
import { ReportPeer, Topics } from './topics.ts';

/** Starts a second, independent implementation of the cloud services that a day's work needs. */
export async function startCloudPeers(user: User, tokens: Tokens, tls: { key: string; cert: string }) {
  const topics = new Topics();
  const account = new AccountPeer(user, tokens);
  const phone = new PhonePeer(topics);
  const reports = new ReportPeer(topics, phone);
  // A function, because `cloud` gets its value only further down; the host is read when a turn
  // returns a file.
  const agent = new CloudAgentPeer(() => `https://${cloud.host}/file?x=1`);
  const pages = await serve({ requests: account.pages });
  const cloud = await serve(
    {
      requests: { ...account.requests, '/file': () => ({ body: '来自云端的文件' }) },
      sockets: { '/agent': agent.connect, '/topics': reports.connect, '/relay': phone.connect },
      // Reads `account.user` at each call, so a test that changes the user changes which uid is
      // accepted. The credential only has to be present.
      accepts: (headers) => headers['x-uid'] === account.user.uid && Boolean(headers.businesscredential),
    },
    tls,
  );
  return {
    account,
    agent,
    phone,
    reports,
    topics,
    /** The addresses in an access zone that these services take over. */
    addresses: {
      authorize: `http://${pages.host}/sign-in`,
      token: `https://${cloud.host}/token`,
      tokenInfo: `https://${cloud.host}/who`,
      businessCredential: `https://${cloud.host}/credential`,
      gatewayToken: `https://${cloud.host}/renew`,
      cloudChat: `wss://${cloud.host}/agent`,
      conversationReport: `wss://${cloud.host}/topics`,
      phoneRelay: `wss://${cloud.host}/relay`,
    },
    close() {
      pages.close();
      cloud.close();
    },
  };
}

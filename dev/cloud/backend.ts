import { randomBytes } from 'node:crypto';
import { join } from 'node:path';
import { openSigningKey, type SigningKey } from '../connectors/signing-key.ts';
import { CloudAgent } from './agent/cloud-agent.ts';
import { CloudCron } from './agent/cloud-cron.ts';
import { Drives } from './drive/user-drive.ts';
import type { Peer } from './socket-endpoint.ts';
import { TopicStore } from './topics/topic-store.ts';
import { Vendors } from './vendors/vendors.ts';

/** What the services share with each other and with tests. */
export interface Backend {
  /** The folder for everything that survives a restart. */
  dir: string;
  /** Signs the connector packs. */
  connectorKey: SigningKey;
  drives: Drives;
  vendors: Vendors;
  topics: TopicStore;
  agent: CloudAgent;
  cron: CloudCron;
  /** The desktops' open sockets, by service. */
  peers: Record<'cloudAgent' | 'reports' | 'phoneCloud', Set<Peer>>;
  /** The phone page can run commands on this computer, so its address holds a secret. */
  phoneKey: string;
  /** The folder of the phone page's built script and styles. */
  phonePageDir?: string;
}

export function openBackend(dir: string, phonePageDir?: string): Backend {
  const agent = new CloudAgent((uid, job) => cron.query(uid, { action: 'add', params: { job } }));
  const cron: CloudCron = new CloudCron(dir, agent);
  return {
    dir,
    connectorKey: openSigningKey(join(dir, 'connectors.key')),
    drives: new Drives(join(dir, 'drives')),
    vendors: new Vendors(join(dir, 'vendor-tools')),
    topics: new TopicStore(dir),
    agent,
    cron,
    peers: { cloudAgent: new Set(), reports: new Set(), phoneCloud: new Set() },
    phoneKey: randomBytes(12).toString('hex'),
    phonePageDir,
  };
}

export function closeBackend({ topics, agent, cron, drives }: Backend): void {
  agent.cancel(() => true);
  cron.close();
  topics.close();
  drives.close();
}

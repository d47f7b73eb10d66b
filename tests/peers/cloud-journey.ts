/*
 * Runs the shared journey against the peer services. While the installation is prepared, the peers
 * start and their addresses go into the installation's service list, from which the zones take
 * them. The running peers are then shared with the tests through one module variable and closed
 * after the last test.
 */
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll } from 'vitest';
import { ACCOUNTS } from '../../dev/cloud/accounts.ts';
import { openAuthority } from '../../dev/cloud/authority.ts';
import { openTicketIssuer } from '../../dev/cloud/tickets.ts';
import { computer, setUpJourney } from '../support/journey.ts';
import type { User } from './cloud/account.ts';
import { startCloudPeers } from './cloud/peers.ts';

/**
 * Undefined until `prepare` has run, so read it inside tests and callbacks, not while a test file
 * loads. Importers see the later value because module imports are live bindings.
 */
export let peers: Awaited<ReturnType<typeof startCloudPeers>>;

/** Like `setUpJourney`, with the second implementation of the main cloud services. */
export function setUpCloudPeers(): void {
  setUpJourney({
    async prepare() {
      const installation = join(computer.dir, 'installation');
      const tickets = await openTicketIssuer(join(installation, 'cloud'));
      const issue = (kind: 'access' | 'credential') => (user: User) =>
        tickets.issue({ kind, sub: user.sub, scope: '' }, 3600);
      // The remaining services of the development cloud accept only their own tokens.
      const tokens = { access: issue('access'), credential: issue('credential') };
      const authority = await openAuthority(join(installation, 'cloud'));
      peers = await startCloudPeers(ACCOUNTS[0], tokens, authority);

      const file = join(installation, 'resources/services.json');
      const services = JSON.parse(await readFile(file, 'utf8')) as { zones: Record<string, object> };
      // Replaces only the addresses that the peers take over; a zone's other entries stay.
      for (const zone of Object.values(services.zones)) Object.assign(zone, peers.addresses);
      await writeFile(file, JSON.stringify(services));
    },
  });
  afterAll(() => peers.close());
}

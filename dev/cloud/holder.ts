import type { IncomingMessage } from 'node:http';
import { type Account, findAccount } from './accounts.ts';
import type { TicketOffice } from './tickets.ts';

/** Whose business credential the request carries; undefined when it carries none that is good for the named account. */
export function findHolder({ headers }: IncomingMessage, tickets: TicketOffice): Account | undefined {
  const account = findAccount(tickets.check(String(headers.businesscredential), 'credential')?.sub);
  return account?.uid === headers['x-uid'] && headers['x-device-id'] ? account : undefined;
}

import type { IncomingMessage } from 'node:http';
import { type Account, findAccount } from './accounts.ts';
import type { TicketIssuer } from './tickets.ts';

/**
 * Returns the account that owns the request's business credential, or undefined if the credential is invalid or doesn't
 * match the "x-uid" header.
 */
export function authenticate({ headers }: IncomingMessage, tickets: TicketIssuer): Account | undefined {
  const account = findAccount(tickets.check(String(headers.businesscredential), 'credential')?.sub);
  return account?.uid === headers['x-uid'] && headers['x-device-id'] ? account : undefined;
}

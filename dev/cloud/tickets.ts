import { createHmac, randomBytes, randomUUID, timingSafeEqual } from 'node:crypto';
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

export type TicketKind = 'access' | 'refresh' | 'credential' | 'id';

export interface Ticket {
  id: string;
  kind: TicketKind;
  /** The account it was issued for. */
  sub: string;
  scope: string;
  /** Epoch seconds. */
  exp: number;
}

/** Issues and verifies signed tokens. They stay valid across restarts with the same folder. */
export interface TicketIssuer {
  issue(ticket: Omit<Ticket, 'id' | 'exp'>, seconds: number): string;
  /** Returns the decoded ticket, or undefined if it is forged, expired or of another kind. */
  check(text: string, kind: TicketKind): Ticket | undefined;
  /** Returns a signed JSON Web Token. */
  sign(payload: object): string;
}

export async function openTicketIssuer(dir: string): Promise<TicketIssuer> {
  const keyFile = join(dir, 'tickets.key');
  const key = await readFile(keyFile).catch(async () => {
    const made = randomBytes(32);
    await writeFile(keyFile, made, { mode: 0o600 });
    return made;
  });
  const header = Buffer.from(JSON.stringify({ alg: 'HS256', typ: 'JWT' })).toString('base64url');
  const signature = (content: string) => createHmac('sha256', key).update(content).digest();
  const sign = (payload: object) => {
    const content = `${header}.${Buffer.from(JSON.stringify(payload)).toString('base64url')}`;
    return `${content}.${signature(content).toString('base64url')}`;
  };

  return {
    sign,
    issue: (ticket, seconds) => sign({ ...ticket, id: randomUUID(), exp: Math.floor(Date.now() / 1000) + seconds }),
    check(text, kind) {
      const end = text.lastIndexOf('.');
      const given = Buffer.from(text.slice(end + 1), 'base64url');
      const expected = signature(text.slice(0, Math.max(end, 0)));
      if (given.length !== expected.length || !timingSafeEqual(given, expected)) return undefined;
      const ticket = JSON.parse(Buffer.from(text.split('.')[1] ?? '', 'base64url').toString('utf8')) as Ticket;
      return ticket.kind === kind && ticket.exp * 1000 > Date.now() ? ticket : undefined;
    },
  };
}

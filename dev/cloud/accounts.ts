export interface Account {
  sub: string;
  openid: string;
  /** A string, because the second account's uid exceeds the safe integer range. */
  uid: string;
  nickname: string;
}

export const ACCOUNTS = [
  { sub: 'union-4f1c7a20', openid: 'open-91d3b5e8', uid: '260086000111', nickname: '林晓' },
  { sub: 'union-8be2d953', openid: 'open-27c60fa4', uid: '9007199254740993123', nickname: '周宁' },
] as const satisfies Account[];

export function findAccount(sub: unknown): Account | undefined {
  return ACCOUNTS.find((account) => account.sub === sub);
}

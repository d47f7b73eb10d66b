/**
 * The protocols often allow two forms of the same thing. In the alternate dialect a stand-in takes the other one
 * wherever it can, so the app can't come to depend on its habits.
 */
export type Dialect = 'usual' | 'alternate';

export function toDialect(text = ''): Dialect {
  return text === 'alternate' ? text : 'usual';
}

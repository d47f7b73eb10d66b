/** Logs to stderr, because stdout carries protocol frames. */
export function log(line: string): void {
  process.stderr.write(`${line}\n`);
}

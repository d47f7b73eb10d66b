/** Standard output belongs to the frames. */
export function log(line: string): void {
  process.stderr.write(`${line}\n`);
}

/** Quotes an argument according to the Windows command-line parsing rules. */
export function quoteArgument(argument: string): string {
  return `"${argument.replaceAll(/(\\*)"/g, '$1$1\\"').replace(/\\+$/, '$&$&')}"`;
}

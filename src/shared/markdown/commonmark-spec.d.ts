/**
 * Types the examples of the `commonmark-spec` package: Markdown with its expected HTML.
 */
declare module 'commonmark-spec' {
  export const tests: { markdown: string; html: string }[];
}

/** What `parse` makes of the value in the text; undefined also for a text that is not JSON. */
export function parseJson<T>(text: string, parse: (value: unknown) => T | undefined): T | undefined {
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch {
    return undefined;
  }
  return parse(value);
}

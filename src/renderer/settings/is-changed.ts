/** Whether the user's entries differ from the stored ones. Both must have their fields in the same order. */
export function isChanged(entries: object, stored: object | undefined): boolean {
  return JSON.stringify(entries) !== JSON.stringify(stored);
}

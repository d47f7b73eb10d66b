/** Unique across editors too, because an element's id is part of an id in the page. */
export const freshId = (prefix: string) => `${prefix}-${crypto.randomUUID().replaceAll('-', '').slice(0, 10)}`;

import { afterEach, expect, test, vi } from 'vitest';
import { throughEmpty } from './hit.ts';

afterEach(() => vi.unstubAllGlobals());

const nodeWith = (dataset: Record<string, string>) => ({ closest: () => ({ dataset }) }) as unknown as Element;

test('the pointer means what an empty placeholder covers, but not a picture behind the whole slide', () => {
  const placeholder = nodeWith({ type: 'text', empty: 'loaded' });
  const addedBox = nodeWith({ type: 'text', empty: 'added' });
  const picture = nodeWith({ type: 'image' });
  const backdrop = nodeWith({ type: 'image', backdrop: 'true' });
  const see = (type: string, nodes: Element[]) => {
    vi.stubGlobal('document', { elementsFromPoint: () => nodes });
    return throughEmpty({ type, clientX: 0, clientY: 0 }, nodes[0]!);
  };
  const hit = (...nodes: Element[]) => see('mousedown', nodes);
  expect(hit(placeholder, placeholder, picture, backdrop)).toBe(picture);
  expect(hit(placeholder, backdrop)).toBe(placeholder);
  // The user wants to type there.
  expect(see('dblclick', [placeholder, picture])).toBe(placeholder);
  // The user is about to place it there.
  expect(hit(addedBox, picture)).toBe(addedBox);
});

import { expect, test } from 'vitest';
import { deckSlides } from '#shared/slides/testing/deck';
import { SlideEditor, type SlideEditorMountOptions } from '../model/slide-editor.ts';
import { buildPptPickPayload } from './agent-access.ts';

test('a picked element whose text cannot be changed says what to pick instead, unless it came from its own menu', () => {
  const drawings = { origins: new Map() } as unknown as SlideEditorMountOptions['drawings'];
  const editor = new SlideEditor({ slides: deckSlides(), viewportRatio: 0.5625, drawings });
  const fieldsOf = (type: string, forComment?: boolean) => {
    const elementId = editor.state.slides[0]!.elements.find((element) => element.type === type)!.id;
    return buildPptPickPayload({ tabId: 't', docVersion: 1, editor, hit: { elementId }, forComment })!.fields;
  };
  const hint = '该元素类型暂不支持即时改写；请点选文本、形状或表格单元格';
  expect(fieldsOf('image')).toHaveProperty('提示', hint);
  expect([fieldsOf('image', true), fieldsOf('text')].map((fields) => fields?.提示)).toEqual([undefined, undefined]);
});

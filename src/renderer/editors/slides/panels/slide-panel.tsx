/*
 * Edits the current slide rather than its elements: how it turns, and what lies behind them. Both
 * parts read the slide from the store and write back through updateSlide, so the controls follow
 * the stored slide. Background settings are kept together in one object, which is why each change
 * to one of them is merged into the rest.
 */
import { useRef } from 'react';
import type { SlideBackground } from '#shared/slides/model';
import { Button } from '../../../ui/button.tsx';
import { useEditor, useSlide } from '../view/context.ts';
import { PICTURE_TYPES, readPictureForSlide } from '../view/pictures.ts';
import { Buttons, ColorField, Heading, NumberField, SelectField } from './fields.tsx';

const OTHER = 'other';
const TRANSITIONS = { no: '无', fade: '淡入淡出', slideX: '左右推移', slideY: '上下推移' };

/** The slide's transition, and its background, for which there is no tab of its own. */
export function SlidePanel() {
  const editor = useEditor();
  const slide = useSlide();
  // A slide without a turning mode of its own may still have a transition in its drawing. It then
  // counts as OTHER, which is not among the options and which can't be applied to all slides.
  const { turningMode = editor.drawings.hasTransition(slide) ? OTHER : 'no' } = slide;
  return (
    <>
      <SelectField
        label="切换效果"
        options={TRANSITIONS}
        value={turningMode}
        onChange={(mode) => editor.updateSlide({ turningMode: mode })}
      />
      <Buttons>
        <Button
          small
          disabled={turningMode === OTHER}
          onClick={() => editor.setSlides(editor.state.slides.map((each) => ({ ...each, turningMode })))}
        >
          应用到全部
        </Button>
      </Buttons>
      <Heading text="背景" />
      <BackgroundFields />
    </>
  );
}

function BackgroundFields() {
  const editor = useEditor();
  const picker = useRef<HTMLInputElement>(null);
  const background: SlideBackground = useSlide().background ?? { type: 'solid' };
  // A slide without gradient colours starts from its solid colour: '#ff0000' gives a gradient from
  // '#ff0000' to '#5b9bd5'.
  const { type, color = '#ffffff', gradientColor = [color, '#5b9bd5'], gradientType = 'linear' } = background;
  // Writes the whole background, with the defaults for both colour settings filled in, so
  // switching the type back and forth keeps the colours. The change comes last and wins over them.
  const set = (change: Partial<SlideBackground>, index?: number) =>
    editor.updateSlide({ background: { ...background, color, gradientColor, ...change } }, index);

  // The index comes from the reader and is passed on to updateSlide, while the other controls
  // leave it out.
  const choosePicture = (file: File) =>
    readPictureForSlide(editor, file, ({ src }, index) =>
      set({ type: 'image', image: src, imageSize: 'cover' }, index),
    );

  return (
    <>
      <SelectField
        label="背景类型"
        options={{ solid: '纯色', gradient: '渐变', ...(background.image && { image: '图片' }) }}
        value={type}
        onChange={(to) => set({ type: to })}
      />
      {type === 'solid' && <ColorField label="背景颜色" value={color} onChange={(to) => set({ color: to })} />}
      {type === 'gradient' && (
        <>
          <SelectField
            label="渐变类型"
            options={{ linear: '线性', radial: '径向' }}
            value={gradientType}
            onChange={(to) => set({ gradientType: to })}
          />
          {['起始颜色', '结束颜色'].map((label, at) => (
            <ColorField
              key={label}
              label={label}
              value={gradientColor[at]!}
              onChange={(to) => set({ gradientColor: gradientColor.with(at, to) })}
            />
          ))}
          {gradientType === 'linear' && (
            <NumberField
              label="渐变角度"
              min={0}
              max={360}
              value={background.gradientRotate ?? 0}
              onChange={(gradientRotate) => set({ gradientRotate })}
            />
          )}
        </>
      )}
      {type === 'image' && (
        <SelectField
          label="图片填充"
          options={{ cover: '拉伸', repeat: '平铺' }}
          value={background.imageSize ?? 'cover'}
          onChange={(imageSize) => set({ imageSize })}
        />
      )}
      <Buttons>
        <Button small onClick={() => picker.current!.click()}>
          选择背景图片
        </Button>
        <input
          ref={picker}
          type="file"
          accept={PICTURE_TYPES}
          hidden
          onChange={({ target }) => {
            if (target.files?.[0]) void choosePicture(target.files[0]);
            // Browsers report no change when the same file is picked twice, so the field is
            // emptied. This must come after the file has been taken from it.
            target.value = '';
          }}
        />
      </Buttons>
    </>
  );
}

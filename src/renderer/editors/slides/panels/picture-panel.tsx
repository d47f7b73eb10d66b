/*
 * Edits the flips, crop, filters, outline and shadow of a picture. The fields show the values of
 * `picture`, while changes go to the selection through `editor.updateSelection`. Each change
 * replaces a whole property, so handlers for nested ones such as `shadow` first spread the
 * picture's current object, or its other settings would be lost.
 */
import type { ClipRange, EditorElement } from '#shared/slides/model';
import { filterNumber } from '#shared/slides/snapshot/image-style';
import { useEditor } from '../view/context.ts';
import { CheckField, ColorField, Heading, NumberField, SelectField } from './fields.tsx';

/**
 * The keys are what is stored as the clip's shape. A stored shape that isn't listed still shows,
 * under the general entry of `SelectField`.
 */
const CLIP_SHAPES = {
  rect: '矩形',
  roundRect: '圆角矩形',
  ellipse: '椭圆',
  triangle: '三角形',
  rhombus: '菱形',
  pentagon: '五边形',
  hexagon: '六边形',
  parallelogram: '平行四边形',
  trapezoid: '梯形',
};
/**
 * `normal` stands in for a filter that isn't set, and `unit` is added on writing: a brightness of
 * 120 is stored as `120%`, a blur of 5 as `5px`.
 */
const FILTERS = [
  { name: 'opacity', label: '不透明度', normal: 100, max: 100, unit: '%' },
  { name: 'brightness', label: '亮度', normal: 100, max: 200, unit: '%' },
  { name: 'contrast', label: '对比度', normal: 100, max: 200, unit: '%' },
  { name: 'blur', label: '模糊', normal: 0, max: 20, unit: 'px' },
];
/**
 * Used when the box is ticked. Unticking removes the whole object, so ticking again starts from
 * these values and not from the user's former ones.
 */
const SHADOW = { h: 3, v: 3, blur: 4, color: '#808080' };
const OUTLINE = { style: 'solid', width: 2, color: '#000000' };
const SHADOW_LENGTHS = { h: '水平偏移', v: '垂直偏移', blur: '阴影模糊' };

export function PicturePanel({ picture }: { picture: EditorElement }) {
  const editor = useEditor();
  // The merge is shallow, and a key set to undefined overrides the old value; that is how an
  // outline or a shadow is removed.
  const set = (change: Partial<EditorElement>) => editor.updateSelection((one) => ({ ...one, ...change }));
  const { outline, shadow, filters = {}, clip } = picture;
  // The range holds two corners in percent, left top and right bottom. Without a clip they span
  // the whole picture, 0 to 100.
  const [left = 0, top = 0, right = 100, bottom = 100] = clip?.range.flat() ?? [];
  // The fields show how much is cut from each side: the range [[10, 20], [90, 70]] gives the
  // margins 10, 20, 10 and 30.
  const margins = [left, top, 100 - right, 100 - bottom];
  // Turns margins back into corners, the reverse of the above. Shape and range are stored
  // together, so changing a margin keeps the shape and changing the shape keeps the margins.
  function crop([l = 0, t = 0, r = 0, b = 0]: number[], shape = clip?.shape): void {
    const range: ClipRange = [
      [l, t],
      [100 - r, 100 - b],
    ];
    set({ clip: { shape, range } });
  }
  // Two steps on in the order left, top, right, bottom is the opposite side, whose margin limits
  // each crop field. With 30 cut on the left, the right allows at most 69, so at least 1 percent
  // of the picture remains.
  return (
    <>
      <CheckField label="水平翻转" value={!!picture.flipH} onChange={(flipH) => set({ flipH })} />
      <CheckField label="垂直翻转" value={!!picture.flipV} onChange={(flipV) => set({ flipV })} />
      <Heading text="裁剪（%）" />
      <SelectField
        label="形状"
        options={CLIP_SHAPES}
        value={clip?.shape ?? 'rect'}
        onChange={(to) => crop(margins, to)}
      />
      {['左', '上', '右', '下'].map((side, at) => (
        <NumberField
          key={side}
          label={`裁剪${side}侧`}
          min={0}
          max={99 - margins[(at + 2) % 4]!}
          value={margins[at]!}
          onChange={(margin) => crop(margins.with(at, margin))}
        />
      ))}
      <Heading text="效果" />
      {FILTERS.map(({ name, label, normal, max, unit }) => (
        <NumberField
          key={name}
          {...{ label, max }}
          min={0}
          value={filterNumber(filters[name], normal)}
          onChange={(value) => set({ filters: { ...filters, [name]: `${value}${unit}` } })}
        />
      ))}
      <CheckField
        label="黑白"
        value={filters.grayscale === '100%'}
        onChange={(isOn) => set({ filters: { ...filters, grayscale: isOn ? '100%' : undefined } })}
      />
      <CheckField label="边框" value={!!outline} onChange={(isOn) => set({ outline: isOn ? OUTLINE : undefined })} />
      {outline && (
        <>
          <SelectField
            label="边框样式"
            options={{ solid: '实线', dashed: '虚线' }}
            value={outline.style ?? 'solid'}
            onChange={(style) => set({ outline: { ...outline, style } })}
          />
          <ColorField
            label="边框颜色"
            value={outline.color ?? '#000'}
            onChange={(color) => set({ outline: { ...outline, color } })}
          />
          <NumberField
            label="边框粗细"
            min={0}
            max={50}
            value={outline.width ?? 0}
            onChange={(width) => set({ outline: { ...outline, width } })}
          />
        </>
      )}
      <CheckField label="阴影" value={!!shadow} onChange={(isOn) => set({ shadow: isOn ? SHADOW : undefined })} />
      {shadow && (
        <>
          <ColorField
            label="阴影颜色"
            value={shadow.color}
            onChange={(color) => set({ shadow: { ...shadow, color } })}
          />
          {(['h', 'v', 'blur'] as const).map((key) => (
            <NumberField
              key={key}
              label={SHADOW_LENGTHS[key]}
              min={key === 'blur' ? 0 : -100}
              max={100}
              value={shadow[key]}
              onChange={(value) => set({ shadow: { ...shadow, [key]: value } })}
            />
          ))}
        </>
      )}
    </>
  );
}

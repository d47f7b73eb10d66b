/*
 * Edits the current slide's animations, shown in list order. Nothing is kept here: each control
 * builds a new list from the slide's own and passes it to `editor.updateSlide`. A slide with
 * animations made elsewhere gets only a note, so that none of these controls can touch them.
 */
import { ArrowUp, Trash2 } from 'lucide-react';
import { Fragment } from 'react';
import type { EditorElement, SlideAnimation } from '#shared/slides/model';
import { ANIMATION_EFFECTS } from '#shared/slides/patch/timing';
import { elementText } from '#shared/slides/text';
import { Button } from '../../../ui/button.tsx';
import { IconButton } from '../../../ui/icon-button.tsx';
import { freshId } from '../model/ids.ts';
import { useEditor, useSlide } from '../view/context.ts';
import { Buttons, Heading, Note, NumberField, SelectField } from './fields.tsx';

/**
 * Reduced to labels by effect name, the form that `SelectField` takes.
 */
const EFFECTS = Object.fromEntries(Object.entries(ANIMATION_EFFECTS).map(([name, { label }]) => [name, label]));
const TRIGGERS = { click: '单击时', meantime: '与上一动画同时', auto: '上一动画之后' };

export function AnimationPanel({ selection: [selected] }: { selection: EditorElement[] }) {
  const editor = useEditor();
  const slide = useSlide();
  if (editor.drawings.hasForeignAnimations(slide)) {
    return (
      <Note>
        该页已有其他程序制作的动画，保存时会原样保留，但这里的放映不播放。如需播放或修改，请使用本地 PowerPoint/WPS。
      </Note>
    );
  }
  // A slide may have no list yet; the first `add` creates it.
  const { animations: list = [], elements } = slide;
  const setList = (animations: SlideAnimation[]) => editor.updateSlide({ animations });
  // A new animation goes to the end and lasts 1000 ms, which the field below shows as 1 second.
  const add = (elId: string) =>
    setList([
      ...list,
      { id: freshId('animation'), elId, effect: 'fadeIn', type: 'in', duration: 1000, trigger: 'click' },
    ]);
  return (
    <>
      {selected ? (
        <Buttons>
          <Button small onClick={() => add(selected.id)}>
            添加动画
          </Button>
        </Buttons>
      ) : (
        <Note>选中画布中的元素后可添加动画。</Note>
      )}
      {list.map((animation, at) => {
        // The element may be gone while its animation remains. The heading then falls back to a
        // general word, as it does for an element with neither text nor a name.
        const target = elements.find(({ id }) => id === animation.elId);
        // `with` copies the list, so the slide's own array isn't changed. A new effect is set
        // together with its `type`, or the two could disagree.
        const set = (change: Partial<SlideAnimation>) => setList(list.with(at, { ...animation, ...change }));
        // Swaps with the one before: for index 2 of a, b, c it replaces two entries from index 1
        // by c, b, giving a, c, b. Index 0 would count from the end, so its button is disabled.
        const moveUp = () => setList(list.toSpliced(at - 1, 2, animation, list[at - 1]!));
        // Durations are stored in milliseconds and shown in seconds. Rounding keeps them whole:
        // 1.005 × 1000 is slightly below 1005 in floating point.
        return (
          <Fragment key={animation.id}>
            <Heading text={`${at + 1}. ${(target && elementText(target)) || target?.sourceName || '元素'}`}>
              <IconButton icon={ArrowUp} label="提前" disabled={at === 0} onClick={moveUp} />
              <IconButton icon={Trash2} label="删除动画" onClick={() => setList(list.toSpliced(at, 1))} />
            </Heading>
            <SelectField
              label="动画效果"
              options={EFFECTS}
              value={animation.effect}
              onChange={(effect) => set({ effect, type: ANIMATION_EFFECTS[effect]!.type })}
            />
            <SelectField
              label="触发方式"
              options={TRIGGERS}
              value={animation.trigger ?? 'click'}
              onChange={(trigger) => set({ trigger })}
            />
            <NumberField
              label="时长（秒）"
              min={0.1}
              max={60}
              step={0.1}
              value={(animation.duration ?? 1000) / 1000}
              onChange={(seconds) => set({ duration: Math.round(seconds * 1000) })}
            />
          </Fragment>
        );
      })}
    </>
  );
}

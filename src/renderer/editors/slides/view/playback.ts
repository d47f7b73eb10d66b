import { CANVAS_WIDTH, type SlideAnimation } from '#shared/slides/model';
import { snapshotAnimations } from '#shared/slides/snapshot/slide';

const fade = [{ opacity: 0 }, { opacity: 1 }];
const from = (translate: string) => [{ translate }, { translate: '0 0' }];

const EFFECTS: Record<string, Keyframe[]> = {
  fadeIn: fade,
  wipeIn: [{ clipPath: 'inset(0 100% 0 0)' }, { clipPath: 'inset(0)' }],
  slideInUp: from(`0 ${CANVAS_WIDTH}px`),
  slideInLeft: from(`-${CANVAS_WIDTH}px 0`),
  fadeOut: fade.toReversed(),
  wipeOut: [{ clipPath: 'inset(0)' }, { clipPath: 'inset(0 0 0 100%)' }],
  slideOutDown: from(`0 ${CANVAS_WIDTH}px`).toReversed(),
  spin: [{ rotate: '0deg' }, { rotate: '360deg' }],
  grow: [{ scale: 1 }, { scale: 1.5 }],
};

export const TRANSITIONS: Record<string, Keyframe[]> = { fade, slideX: from('100% 0'), slideY: from('0 100%') };

/** Returns the paused animations of a drawn slide: first those that start with it, then those of each click. */
export function prepareAnimations(slide: Element, animations: SlideAnimation[] | undefined): Animation[][] {
  const clicks: Animation[][] = [[]];
  let [delay, end] = [0, 0];
  for (const { elId, effect, type, duration, trigger } of snapshotAnimations(animations)) {
    if (trigger === 'click') {
      clicks.push([]);
      end = 0;
    }
    if (trigger !== 'meantime') delay = end;
    end = Math.max(end, delay + duration);
    const target = slide.querySelector(`[data-element-id="${elId}"]`);
    const animation = target?.animate(EFFECTS[effect] ?? [], {
      duration,
      delay,
      fill: type === 'in' ? 'backwards' : 'forwards',
    });
    animation?.pause();
    if (animation) clicks.at(-1)!.push(animation);
  }
  return clicks;
}

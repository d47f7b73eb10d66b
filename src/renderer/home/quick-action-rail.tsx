/*
 * Shows a scrollable row of quick actions above the composer: first the categories of the current
 * mode, then the prompts of the chosen one. The payload comes from the gallery or the built-in set
 * and is filtered by environment. The mode and the chosen category live in the app store, not
 * here, so two effects bring them back in line when the offered scenes don't fit them. Choosing a
 * category writes to the new task's draft, which in turn makes the rail show its prompts.
 */
import { ArrowUpRight, ChevronLeft, ChevronRight, Repeat2, Shapes, X } from 'lucide-react';
import { createElement, useEffect, useState } from 'react';
import { singleFlight } from '#shared/lib/async';
import { ORVASH_PAGE, reportClick } from '../analytics/index.ts';
import { zarn } from '../bridge/zarn.ts';
import { focusComposer, offerPrompt } from '../composer/editing-surface.tsx';
import { composerDraftKey } from '../store/composer-drafts.ts';
import { newTaskEnvironment } from '../store/environment.ts';
import { useAppStore } from '../store/index.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { useSideScroll } from '../ui/use-side-scroll.ts';
import { MODES } from './modes.ts';
import { FILE_TO_LOCAL, PRESET_PAYLOAD } from './preset-actions.ts';
import {
  loadQuickActions,
  type QuickAction,
  type QuickActionPayload,
  type QuickCategory,
  resolveSupportedScenes,
} from './quick-actions.ts';
import styles from './quick-action-rail.module.css';

const DRAFT_KEY = composerDraftKey(undefined);

/**
 * Kept outside the component, so a rail that is mounted again starts with the earlier answer. A
 * failed request leaves it undefined, and the next call asks again.
 */
let answer: QuickActionPayload | undefined;
const askGallery = singleFlight(async () => (answer ??= await loadQuickActions(zarn.chips)));

/** Asks the gallery until it has answered once. Meanwhile there are the built-in actions. */
function usePayload(): QuickActionPayload | undefined {
  // Undefined until the first request settles; the rail renders nothing until then.
  const [payload, setPayload] = useState(answer);
  useEffect(() => {
    // A failure falls back to the built-in actions, and the next `online` event tries again. Once
    // there is an answer, the event just gets that one back.
    const load = () => void askGallery().then(setPayload, () => setPayload(PRESET_PAYLOAD));
    load();
    window.addEventListener('online', load);
    return () => window.removeEventListener('online', load);
  }, []);
  return payload;
}

/**
 * Passes web addresses only. The bare file names of the built-in actions give undefined and are
 * drawn locally.
 */
const webIcon = (icon = '') => (/^https?:\/\//i.test(icon) ? icon : undefined);

/** The categories of the current mode or, once one is chosen, its prompts. The choice is the composer's category chip. */
export function QuickActionRail() {
  const payload = usePayload();
  const environment = useAppStore(newTaskEnvironment);
  const mode = useAppStore((state) => state.devuMode);
  const chosen = useAppStore(
    (state) => state.composerDrafts[DRAFT_KEY]?.chips.find(({ kind }) => kind === 'category')?.name,
  );
  const { setDevuMode, setComposerCategory } = useAppStore.getState();
  const scenes = payload ? resolveSupportedScenes(payload, environment) : [];
  const index = scenes.findIndex(({ scene }) => scene === mode);
  // Wraps around: with three scenes, index 2 leads to 3 % 3 = 0. If the mode isn't offered, index
  // is -1 and this is the first scene. Without scenes the remainder is NaN and the result
  // undefined.
  const nextMode = scenes[(index + 1) % scenes.length]?.scene;
  const categories = scenes[index]?.task_categories ?? [];
  const category = categories.find(({ category_name }) => category_name === chosen);
  // Waits for scenes, as otherwise a draft's category would look unknown, and be dropped, while
  // the payload is still loading.
  const isOrphan = scenes.length > 0 && chosen !== undefined && !category;
  // The first scene with a category of that name wins if several have one.
  const chosenMode = scenes.find(({ task_categories: each }) =>
    each.some((one) => one.category_name === chosen),
  )?.scene;
  const { ref, overflows, canGoBack, canGoOn, scroll } = useSideScroll(category ?? scenes[index]);

  useEffect(() => {
    // Replaces a mode that the environment doesn't offer. With the built-in actions, `code` in the
    // cloud becomes `devu`. If the effect below also switches the mode, its call comes later, so
    // the category's mode wins.
    if (index < 0 && nextMode) setDevuMode(nextMode);
  }, [index, nextMode, setDevuMode]);

  // The draft may have been written in another mode or environment.
  useEffect(() => {
    if (!isOrphan) return;
    // Follows the category to its mode, and drops it only if no offered scene has it. Either way
    // the chosen name is no orphan afterwards.
    if (chosenMode) setDevuMode(chosenMode);
    else setComposerCategory(DRAFT_KEY, undefined);
  }, [isOrphan, chosenMode, setDevuMode, setComposerCategory]);

  // Undefined goes back to the categories. A built-in category gets no `iconUrl`, since its icon
  // is a bare file name.
  function choose(next: QuickCategory | undefined): void {
    setComposerCategory(DRAFT_KEY, next && { name: next.category_name, iconUrl: webIcon(next.icon) });
    focusComposer();
  }

  // Hands the prompt to the composer and reports the click with the chip's zero-based position.
  // Built-in chips have no `contentId`, so the report identifies them by name.
  function applyChip({ chip_name: name, content, contentId = '' }: QuickAction, pos: number): void {
    offerPrompt(DRAFT_KEY, content);
    const cid = { contentId, contentName: name };
    reportClick(ORVASH_PAGE.chat, { aid: 'case_click', text: name, tab: category?.category_name ?? '', pos, cid });
  }

  // Must stay below the hooks, because the number of scenes changes between renders.
  if (scenes.length === 0) return null;
  return (
    <div className={styles.rail} role="group" aria-label="快捷指令">
      {category ? (
        <IconButton className={styles.round} icon={X} label="返回上一级" onClick={() => choose(undefined)} />
      ) : (
        nextMode &&
        nextMode !== mode && (
          <IconButton
            className={styles.round}
            icon={Repeat2}
            label={`切换到${MODES[nextMode].label}模式`}
            data-series="mode"
            onClick={() => setDevuMode(nextMode)}
          />
        )
      )}
      {overflows && (
        <IconButton
          className={styles.arrow}
          icon={ChevronLeft}
          label="向左滚动"
          disabled={!canGoBack}
          onClick={() => scroll(-1)}
        />
      )}
      <div ref={ref} className={styles.chips}>
        {category
          ? category.chips.map((chip, pos) => (
              <Chip
                key={pos}
                text={chip.chip_name}
                icon={chip.icon ?? category.icon}
                isPrompt
                onClick={() => applyChip(chip, pos)}
              />
            ))
          : categories.map((each, pos) => (
              <Chip key={pos} text={each.category_name} icon={each.icon} onClick={() => choose(each)} />
            ))}
      </div>
      {overflows && (
        <IconButton
          className={styles.arrow}
          icon={ChevronRight}
          label="向右滚动"
          disabled={!canGoOn}
          onClick={() => scroll(1)}
        />
      )}
    </div>
  );
}

function Chip({ text, icon, isPrompt, onClick }: { text: string; icon?: string; isPrompt?: boolean; onClick(): void }) {
  // A missing or unknown file name falls back to `Shapes`. This is built even for a web icon,
  // which then takes its place below.
  const drawn = createElement(FILE_TO_LOCAL.get(icon ?? '') ?? Shapes);
  return (
    <button type="button" className={styles.chip} title={text} onClick={onClick}>
      {webIcon(icon) ? <img src={icon} alt="" referrerPolicy="no-referrer" /> : drawn}
      <span>{text}</span>
      {isPrompt && <ArrowUpRight />}
    </button>
  );
}

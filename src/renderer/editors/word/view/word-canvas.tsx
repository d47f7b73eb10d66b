/*
 * Mounts the editor for one set of document bytes and builds the toolbar, menu, outline and
 * notices around it. `WordCanvas` owns the mount: once the editor is ready it reports the engine,
 * patches picture insertion and returns to the place kept in `placeRef`, and on unmount it writes
 * the current place back there for its successor. `Chrome` lives inside the editor's root, reads
 * its state through hooks and attaches the repairs that listen on `canvas`, each of which is
 * undone by its effect's cleanup.
 */
import zhCN from '@docx-editor.dev/i18n/zh-CN';
import { DocxEditor, LocaleProvider, useDocxEditor, useEditorCaret, useEditorState } from '@docx-editor.dev/react';
import { type RefObject, type SyntheticEvent, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { usePreferencesStore } from '../../../preferences/preferences.ts';
import { PreviewMessage } from '../../../previews/preview-message.tsx';
import { showToast } from '../../../store/index.ts';
import { FOCUS_KEY_HINT } from '../../../ui/focus-key.ts';
import { attempt, type WordEngine } from '../elements/engine.ts';
import { type CaretPlace, readCaretPlace, returnToCaretPlace } from './caret-place.ts';
import { repairCompositions } from './composition.ts';
import { holdElementIds } from './element-ids.ts';
import { FormatBar } from './format-bar.tsx';
import { keepCaretAtFormulas } from './formula-caret.ts';
import { repairInsertedPictures } from './inserted-pictures.ts';
import { MenuButton } from './menu-button.tsx';
import { describeRestriction, watchRefusedInput } from './refused-input.ts';
import { readScrollPlace, returnToScrollPlace, scrollSidewaysToCaret } from './scroll-place.ts';
import { loadSystemFontFamilies } from './system-fonts.ts';
import '@docx-editor.dev/core/styles/editor.css';
import './word-editor.css';

const { Toolbar, ContextMenu } = DocxEditor;

/** The editor has no Chinese texts for these. */
const SHADES = Object.fromEntries(
  [5, 10, 15, 25, 35, 40, 50, 60, 75, 80, 90].flatMap((percent) => [
    [`lighter${percent}`, `${percent}% 较浅`],
    [`darker${percent}`, `${percent}% 较深`],
  ]),
);
/**
 * Each level is spread again because an override replaces the whole object at its key. Without
 * that, adding the shades would drop the other colour picker texts.
 */
const TEXTS = {
  ...zhCN,
  editor: { ...zhCN.editor, documentContent: `文档内容，${FOCUS_KEY_HINT}` },
  colorPicker: { ...zhCN.colorPicker, theme: { ...zhCN.colorPicker?.theme, ...SHADES } },
};

interface ChromeProps {
  /** The element that the editor is mounted in. */
  canvas: HTMLElement;
  /**
   * Decides whether this pane holds the fixed element ids, which two panes must not share.
   */
  active: boolean;
  onSave(): void;
}

/** Where the user is in a document. */
export interface WordPlace {
  scrollTop: number;
  caret?: CaretPlace;
}

interface WordCanvasProps extends ChromeProps {
  bytes: Uint8Array;
  /** Where the user was in the previous editor of the document. */
  placeRef: RefObject<WordPlace>;
  onReady(engine: WordEngine): void;
  /**
   * Not called for the change that the editor reports with the source `load`, so opening a
   * document doesn't mark it as edited.
   */
  onEdit(): void;
}

export function WordCanvas({ bytes, placeRef, onReady, onEdit, ...chrome }: WordCanvasProps) {
  const { canvas } = chrome;
  const theme = usePreferencesStore((state) => state.theme);
  const [families, setFamilies] = useState<string[]>();
  // Memoised so that the editor gets the same object until the list of families changes.
  const fonts = useMemo(() => families && { supportedFamilies: families }, [families]);
  // An empty result leaves the state alone, and the loader forgets it, so the next click on the
  // toolbar asks again. After a success, further clicks get the same array, which React ignores as
  // an unchanged state.
  const loadFonts = () => void loadSystemFontFamilies().then((found) => found.length > 0 && setFamilies(found));
  const [unmounted] = useState(() => new AbortController());
  // True once the return to the former place has ended, be it reached, timed out or given up
  // because the user scrolled.
  const isPlaced = useRef(false);
  const engine = useRef<WordEngine>(undefined);

  // This cleanup runs while the pages are still there.
  useLayoutEffect(
    () => () => {
      unmounted.abort();
      // An editor that goes away before it got back to the old place would record a position near
      // the top. Leaving `placeRef` as it is lets the next editor try for the same target.
      if (!isPlaced.current) return;
      placeRef.current = {
        scrollTop: readScrollPlace(canvas),
        caret: engine.current && attempt(() => readCaretPlace(engine.current!, canvas)),
      };
    },
    [canvas, placeRef, unmounted],
  );

  function handleReady(editor: WordEngine): void {
    onReady(editor);
    repairInsertedPictures(editor);
    engine.current = editor;
    // If the editor reports ready again later, the user must not be thrown back to the old place.
    if (isPlaced.current) return;
    const { scrollTop, caret } = placeRef.current;
    // The caret goes first, as the scrolling below goes on in the background for up to three
    // seconds. With a `scrollTop` of 0, as on the first opening, that loop is skipped and
    // `isPlaced` turns true almost at once.
    if (caret) attempt(() => returnToCaretPlace(editor, caret));
    // Until then, another reload has to return to the same place.
    returnToScrollPlace(canvas, scrollTop, unmounted.signal).then(
      () => (isPlaced.current = true),
      () => undefined,
    );
  }

  return (
    <LocaleProvider i18n={TEXTS}>
      <DocxEditor.Root
        document={bytes}
        mode="edit"
        locale="zh-CN"
        colorMode={theme}
        fonts={fonts}
        popups={{ contextMenu: false }}
        onReady={(editor) => handleReady(editor as WordEngine)}
        onChange={({ source }) => source !== 'load' && onEdit()}
      >
        <Chrome {...chrome} isDark={theme === 'dark'} onNeedFonts={loadFonts} />
      </DocxEditor.Root>
    </LocaleProvider>
  );
}

/** Going to a search result takes the focus, and the user's next Enter would replace the found text. */
function staySearching({ target }: SyntheticEvent): void {
  // The handler sits on the stage, so it sees the event after it has bubbled up from the search
  // field or a stepper. `preventScroll` keeps the view at the result instead of jumping to the
  // control.
  const control = (target as Element).closest<HTMLElement>('.docx-nav__search-input, .docx-nav__stepper');
  if (control && control !== document.activeElement) control.focus({ preventScroll: true });
}

/**
 * A component of its own, so that a moving caret renders this empty piece again and not the whole
 * chrome.
 */
function CaretFollower({ canvas }: { canvas: HTMLElement }) {
  const caret = useEditorCaret();
  useEffect(() => scrollSidewaysToCaret(canvas), [canvas, caret]);
  return null;
}

function Chrome({
  canvas,
  active,
  isDark,
  onSave,
  onNeedFonts,
}: ChromeProps & { isDark: boolean; onNeedFonts(): void }) {
  const engine = useDocxEditor();
  const parseError = useEditorState((state) => state.parseError);
  const restriction = useEditorState(() => engine?.surface && describeRestriction(engine.surface));
  // Changed from two sides: by the toggle in the toolbar and by the navigation panel itself
  // through `onOpenChange`.
  const [isOutlineOpen, setOutlineOpen] = useState(false);
  const [isMenuOpen, setMenuOpen] = useState(false);
  useEffect(() => (engine ? repairCompositions(engine, canvas) : undefined), [engine, canvas]);
  useEffect(() => (engine ? keepCaretAtFormulas(engine, canvas) : undefined), [engine, canvas]);
  useEffect(() => {
    if (engine) return watchRefusedInput(engine, canvas, () => showToast('这里的内容已锁定或绑定到文档属性，无法修改'));
  }, [engine, canvas]);
  // When the pane becomes inactive, the cleanup removes the ids, which frees them for the pane
  // that takes over.
  useEffect(() => (active ? holdElementIds(canvas) : undefined), [active, canvas]);

  // Has to stay below the hooks, since React needs the same hooks to run in each render.
  if (parseError) return <PreviewMessage danger>无法打开该文档，文件可能已损坏或已加密</PreviewMessage>;
  return (
    <div className={`docx-editor word-editor-root ${isDark ? 'dark' : ''}`}>
      <div className="word-editor-chrome-float">
        {/* Listing the fonts takes a while, and some browsers do it only after a click. */}
        <div className="word-editor-toolbar-row" onClickCapture={onNeedFonts}>
          <div className="word-editor-pill-bg" />
          <MenuButton
            isOutlineOpen={isOutlineOpen}
            onToggleOutline={() => setOutlineOpen(!isOutlineOpen)}
            onSave={onSave}
          />
          <Toolbar onSave={onSave}>
            <Toolbar.EditingMode hidden />
            <Toolbar.Comments hidden />
            <Toolbar.AddComment hidden />
            <Toolbar.Reviewers hidden />
          </Toolbar>
        </div>
      </div>
      <div className="word-editor-stage" onKeyDown={staySearching} onClick={staySearching}>
        <DocxEditor.Navigation toggle={false} open={isOutlineOpen} onOpenChange={setOutlineOpen} />
        <DocxEditor.Viewport>
          <DocxEditor.HeaderFooterChrome />
          <DocxEditor.NotesChrome />
          <DocxEditor.Content />
          <DocxEditor.HyperLink />
          <DocxEditor.ContentControl />
          <DocxEditor.Equation />
          <ContextMenu onOpenChange={setMenuOpen}>
            <ContextMenu.Slot slot="review.addComment" hidden />
          </ContextMenu>
        </DocxEditor.Viewport>
        <DocxEditor.Loading overlay />
        <CaretFollower canvas={canvas} />
      </div>
      {restriction && <p className="word-editor-restriction">{restriction}</p>}
      <DocxEditor.FontNotice />
      {isMenuOpen && <FormatBar canvas={canvas} isDark={isDark} />}
    </div>
  );
}

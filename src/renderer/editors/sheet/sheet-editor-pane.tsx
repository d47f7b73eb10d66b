/*
 * Shows a workbook in an editable grid and saves it back. Each loaded buffer starts a run of the
 * effect, which opens the file in the container and stores the outcome together with that buffer;
 * its cleanup notes the user's place and aborts the run. A save commits the open cell edit, waits
 * for its turn in a queue, lets the saver build the bytes, and reports the new version to the
 * saver only after the write succeeded. A question that comes up on the way stays in state until
 * the modal answers it.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { SerialQueue } from '#shared/lib/async';
import { errorMessage } from '#shared/lib/errors';
import type { CellAddress } from '#shared/workbook/address';
import { SHEET_REFUSED } from '#shared/workbook/grid/protocol';
import { anchorFromPoint, requestElementComment } from '../../composer/element-comment/request.ts';
import type { DockPaneProps } from '../../dock/index.ts';
import { OmittedNotice } from '../../previews/omitted-notice.tsx';
import { EditorPickButton } from '../../previews/pick/pick-buttons.tsx';
import { PreviewMessage } from '../../previews/preview-message.tsx';
import { showToast } from '../../store/index.ts';
import { watchTyping } from '../../ui/use-typing-pause.ts';
import { EditorFrame, SaveRefusal, useEditorDocument } from '../document/index.ts';
import { useEditorElementPick } from '../references/index.ts';
import { buildSheetPickPayload, type SheetSelectionSnapshot } from './cell-access.ts';
import { type OpenWorkbook, openWorkbook } from './open-workbook.ts';
import { SaveQuestionModal } from './save-question-modal.tsx';
import { useSheetProvider } from './use-sheet-provider.ts';
import type { SaveQuestion, WorkbookVersion } from './workbook-saver.ts';
import styles from './sheet-editor-pane.module.css';

const codeOf = (error: unknown) => (error as { code?: string }).code;

export function SheetEditorPane(props: DockPaneProps) {
  const tab = useEditorDocument(props);
  const {
    tabId,
    path,
    markDirty,
    document: { setTyping },
    state: { loadedBuffer, loadCount },
  } = tab;
  const commentable = props.ctx.commentable !== false;
  const [container, setContainer] = useState<HTMLElement | null>(null);
  const [opened, setOpened] = useState<{
    buffer: ArrayBuffer;
    workbook?: OpenWorkbook;
    omitted?: string[];
    failure?: string;
  }>();
  // An outcome counts only for the buffer it came from. As soon as a reload brings another buffer,
  // the old workbook is undefined here and the cover shows until the new one has opened.
  const { workbook, omitted, failure } = opened?.buffer === loadedBuffer ? (opened ?? {}) : {};
  const [asked, setAsked] = useState<{ question: SaveQuestion; resolve(agrees: boolean): void }>();
  // The initializer keeps one queue across renders, so that a second save builds on the version
  // that the first has accepted.
  const [saves] = useState(() => new SerialQueue());
  /** How often rows or columns have moved. */
  const [shiftCount, setShiftCount] = useState(0);
  /** Where the user last picked or right-clicked. */
  const point = useRef(anchorFromPoint(0, 0));
  /** Where the user was in the grid that a reload replaces. */
  const lastPlace = useRef<GridPlace>(undefined);

  // The token joins the load count and the number of shifts, such as "2 3" after the second load
  // and three moves of rows or columns. A reference from before a move thus differs from one made
  // after it.
  const pick = useEditorElementPick({
    surfaceKind: 'xlsx',
    tabId,
    path,
    versionToken: `${Math.max(1, loadCount)} ${shiftCount}`,
    active: props.active,
    getContainer: () => container,
    buildOptions: () => ({
      // The coordinates decide only whether the pointer is over the cells, and where the comment
      // box is anchored. The payload itself describes the grid's current selection.
      resolveAt({ clientX: x, clientY: y }) {
        const area = workbook?.grid.cellArea?.getBoundingClientRect();
        if (!area || x < area.left || x > area.right || y < area.top || y > area.bottom) return undefined;
        point.current = anchorFromPoint(x, y);
        return selectedPayload();
      },
      onPickBeforeCommit(payload) {
        requestElementComment(payload, point.current);
        return true;
      },
    }),
  });
  // Without a workbook both sides are undefined, which counts as nothing unsaved. After a save the
  // two match again, because accepting a version replaces the saved shifts.
  const hasUnsavedShifts = () => workbook?.grid.shifts !== workbook?.saver.savedShifts;
  useSheetProvider(tab, workbook?.grid, hasUnsavedShifts, pick.getDocVersion);

  function selectedPayload() {
    const selection = workbook?.grid.readSelection();
    return selection && buildSheetPickPayload(tabId, pick.getDocVersion(), path, selection);
  }

  // An effect event sees the latest workbook and path without being a dependency of the effect
  // below, which would otherwise open the file again whenever they change.
  const commentOnSelection = useEffectEvent(() => {
    const payload = selectedPayload();
    if (payload) requestElementComment(payload, point.current);
  });

  const saveFromGrid = useEffectEvent(() => void handleSave());

  // A pick belongs to the grid that it started on.
  useEffect(() => pick.stop, [pick.stop, workbook]);
  useEffect(() => {
    if (!container || !loadedBuffer) return undefined;
    const run = new AbortController();
    const waitForPause = watchTyping(run.signal);
    const hooks = {
      onChange: markDirty,
      onTyping: setTyping,
      onShift: () => setShiftCount((count) => count + 1),
      onSaveKey: () => saveFromGrid(),
      onPictureRefused: () => showToast('图表和图片只能查看，不能在这里修改'),
      onMoveRefused: () => showToast('这里或下方有筛选隐藏的行，不能移动单元格，请改用复制', 5000),
      onArrayRefused: () => showToast('这些单元格属于一个数组公式，不能只修改其中一部分', 5000),
      onCalculationStopped: () =>
        showToast('有公式一直算不完，已停止计算，部分结果还是修改前的。请检查刚才的修改', 8000),
      onComment: commentable ? () => commentOnSelection() : undefined,
      // The promise stays open until the modal answers. A reload or unmount answers no for the
      // user, because a question without an answer would block the save that waits for it, and the
      // queue behind that save. Resolving a second time has no effect.
      ask: (question: SaveQuestion) =>
        new Promise<boolean>((resolve) => {
          setAsked({ question, resolve });
          run.signal.addEventListener('abort', () => resolve(false));
        }).finally(() => setAsked(undefined)),
    };
    let grid: OpenWorkbook['grid'] | undefined;
    openWorkbook(container, new Uint8Array(loadedBuffer), hooks, run.signal).then(
      (result) => {
        // A newer buffer or an unmount has ended this run, so its outcome must not replace what
        // belongs to the next one.
        if (run.signal.aborted) return;
        // Until then, another reload has to return to the same place.
        void returnToPlace(result.grid, lastPlace.current, waitForPause, run.signal).then(() => ({ grid } = result));
        setOpened({ buffer: loadedBuffer, workbook: result, omitted: result.omitted });
      },
      (error: unknown) => {
        if (run.signal.aborted) return;
        console.error('[sheet-editor] 表格初始化失败:', errorMessage(error));
        const isTooLarge = codeOf(error) === 'ARCHIVE_LIMIT';
        setOpened({
          buffer: loadedBuffer,
          failure: isTooLarge ? '表格过大，无法编辑' : '表格无法打开，文件可能已损坏或已加密',
        });
      },
    );
    return () => {
      // Has to be read before the abort, which removes the grid's element at once and takes the
      // focus with it.
      const cell = grid?.readSelection();
      if (grid && cell)
        lastPlace.current = { cell, corner: grid.corner, hasFocus: container.contains(document.activeElement) };
      run.abort();
    };
  }, [container, loadedBuffer, markDirty, setTyping, commentable]);

  async function handleSave(): Promise<boolean> {
    if (!workbook) return false;
    const { grid, saver, accept } = workbook;
    // Happens before queueing, so that text still open in a cell is part of this save. The records
    // are read later, when its turn comes.
    await grid.commitEdit();
    return saves.run(async () => {
      let version: WorkbookVersion | undefined;
      // Hands the bytes to the tab and leaves the whole version in the outer variable for the
      // steps after the write. If the user cancels, both are undefined.
      const produce = async () => {
        // Not before the save's turn: the user may go on typing while it waits for a read of the file.
        await grid.settle();
        // A refusal by the job carries a message meant for the user and becomes a SaveRefusal;
        // other errors pass through unchanged.
        version = await saver.build(grid.readRecords(), grid.shifts).catch((error: unknown) => {
          throw codeOf(error) === SHEET_REFUSED ? new SaveRefusal(errorMessage(error)) : error;
        });
        return version?.bytes;
      };
      const isSaved = await tab.save(produce, { backup: true });
      if (isSaved && version) {
        // Not before the write has succeeded: the next save computes its changes against the
        // accepted version, and cells missing on disk would otherwise count as saved.
        accept(version);
        const { losses = [] } = version;
        // What an export dropped is no longer in the file, so the notice stops naming it: omitted
        // A and B with a loss of A leaves B. A patch has no losses and keeps the list.
        const isKept = (name: string) => !losses.includes(name);
        // A reload may have put another workbook in place during the save, and its list must stay
        // as it is.
        setOpened((current) =>
          current?.workbook === workbook ? { ...current, omitted: current.omitted?.filter(isKept) } : current,
        );
      }
      return isSaved;
    });
  }

  const pickButton = commentable && (
    <EditorPickButton picking={pick.picking} disabled={!workbook} onClick={pick.picking ? pick.stop : pick.start} />
  );
  return (
    <EditorFrame tab={tab} onSave={handleSave} actions={pickButton}>
      <OmittedNotice names={omitted} fixed={workbook?.fixed} isEditor />
      <div
        ref={setContainer}
        className={styles.grid}
        data-testid="sheet-grid"
        data-leave-whole
        onPointerDownCapture={({ clientX, clientY }) => (point.current = anchorFromPoint(clientX, clientY))}
      />
      {!workbook && (
        <div className={styles.cover}>
          <PreviewMessage danger={Boolean(failure)}>{failure ?? '加载中…'}</PreviewMessage>
        </div>
      )}
      {asked && <SaveQuestionModal question={asked.question} onAnswer={asked.resolve} />}
    </EditorFrame>
  );
}

interface GridPlace {
  cell: SheetSelectionSnapshot;
  /** The first visible cell. */
  corner: CellAddress;
  /**
   * Whether the focus was inside the container when the old grid was taken down.
   */
  hasFocus: boolean;
}

/** A reload must not take the user back to the first sheet. */
async function returnToPlace(
  grid: OpenWorkbook['grid'],
  place: GridPlace | undefined,
  waitForPause: () => Promise<void>,
  signal: AbortSignal,
): Promise<void> {
  // On the first load there is nothing to return to.
  if (!place) return;
  await grid.rendered;
  const { cell, corner, hasFocus } = place;
  // The sheet is looked up by name, so one that moved from first to third gets order 2. If it was
  // renamed or deleted, the order is -1 and the grid stays where it opened.
  const target = { ...cell, order: grid.sheetNames().indexOf(cell.sheetName) };
  // A sheet that has become much shorter would look empty there.
  const isNearContent = (address: CellAddress) => grid.isNearContent({ ...target, ...address });
  if (signal.aborted || target.order < 0 || !isNearContent(target)) return;
  // The old corner may now lie far beyond the content even if the cell doesn't; the view then
  // starts at the cell.
  grid.reveal(target, isNearContent(corner) ? corner : target);
  if (!hasFocus) return;
  // Otherwise a cell would take the rest of a number as a whole one.
  await waitForPause();
  // The user may have gone on elsewhere.
  if (!signal.aborted && document.activeElement === document.body) grid.focus();
}

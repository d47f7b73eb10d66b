/*
 * Shows one scheduled task as a card with a switch, a run button and a menu, and passes the user's
 * actions to zarn.cron. The card doesn't own the task: it reports changes through onChanged and
 * failures through onError, and takes the new record from its props. Only the switch keeps a value
 * of its own, to bridge the time until that record arrives. A manual run first looks for one that
 * is still running, may ask the user, and then goes to the task's conversation or stays on the
 * page with a notice.
 */
import { Clock, Ellipsis, History, MessageSquare, Pencil, Play, Trash2 } from 'lucide-react';
import { memo, useEffect, useRef, useState } from 'react';
import type { CronScope, CronTask } from '#shared/cron/cron';
import { stripCronScheduleNameSuffix } from '#shared/cron/job-names';
import { visibleText } from '#shared/lib/visible-text';
import { ORVASH_PAGE, reportClick } from '../analytics/index.ts';
import { friendlyIpcErrorMessage } from '../bridge/errors.ts';
import { zarn } from '../bridge/zarn.ts';
import { showToast, useAppStore } from '../store/index.ts';
import { settleUnsavedFiles } from '../store/unsaved-tabs.ts';
import { folderOwnerOf } from '../store/workspace-choice.ts';
import { characterHueOf } from '../ui/avatar-style.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { MenuItem, MenuSeparator, type Point, PointMenu } from '../ui/menu.tsx';
import { Card } from '../ui/page/card-grid.tsx';
import { Toggle } from '../ui/toggle.tsx';
import { scheduleText } from './describe-schedule.ts';
import { DeleteCronConfirmDialog, RunBusyConfirmDialog } from './task-dialogs.tsx';
import { useOpenConversation } from './use-open-conversation.ts';
import styles from './task-card.module.css';

/**
 * The number of runs requested when looking for one that is still running. A running one outside
 * that answer goes unnoticed, and the new run starts without a question.
 */
const BUSY_CHECK_RUNS = 5;

interface TaskCardProps {
  task: CronTask;
  /** The task changed or may have changed. */
  onChanged(): void;
  onError(text: string): void;
  onEdit(task: CronTask): void;
  onShowRuns(task: CronTask): void;
}

/**
 * The click report of the switch also sends this text as its tab, so a new wording changes the
 * reported values too.
 */
export function scopeLabel(scope: CronScope): string {
  return scope === 'cloud-pc' ? '云电脑' : '我的电脑';
}

/**
 * Memo helps only while the parent passes the same callbacks and the same task object. The
 * identity of the task matters below as well: a new object counts as a later record, even with
 * equal fields.
 */
export const TaskCard = memo(function TaskCard({ task, onChanged, onError, onEdit, onShowRuns }: TaskCardProps) {
  const { id, scope } = task;
  const name = stripCronScheduleNameSuffix(task.name);
  const conversationId = task.conversationId?.trim();
  // What an update has stored, until a later record of the task arrives.
  const [stored, setStored] = useState<{ enabled: boolean; shownFor: CronTask }>();
  // What the user has switched to, until the update ends.
  const [wanted, setWanted] = useState<boolean>();
  // An update that is under way still sees the task of the render in which it began. The ref gives
  // it the record shown when the update ends. With the old one, the stored value would not match
  // and the switch could jump back.
  const latestTask = useRef(task);
  useEffect(() => {
    latestTask.current = task;
  }, [task]);
  // The user's wish comes first, then the stored answer, then the record. Switching off an enabled
  // task gives false from wanted, then false from stored while the same record is shown, and
  // finally the value of the next record.
  const enabled = wanted ?? (stored?.shownFor === task ? stored : task).enabled;
  // A ref and not state, since it must block a second click that comes before the next render.
  const runNowPending = useRef(false);
  const [confirmRunBusy, setConfirmRunBusy] = useState<{ mode: 'active' | 'stale'; conversationId?: string }>();
  const [menuAt, setMenuAt] = useState<Point>();
  const [isDeleting, setDeleting] = useState(false);
  const openConversation = useOpenConversation();

  async function toggle(): Promise<void> {
    const next = { enabled: !enabled };
    setWanted(next.enabled);
    reportClick(ORVASH_PAGE.automation, {
      aid: next.enabled ? 'on_click' : 'off_click',
      text: name,
      cid: { taskId: id, taskName: name },
      tab: scopeLabel(scope),
    });
    try {
      const updated = await zarn.cron.update(id, next, scope);
      // Takes the value that the update returned, which need not be the requested one. After a
      // failure nothing is stored, so the switch goes back once wanted is cleared.
      setStored({ enabled: updated.enabled, shownFor: latestTask.current });
    } catch (error) {
      onError(friendlyIpcErrorMessage(error, '更新任务失败'));
    }
    setWanted(undefined);
    // Also called after a failure, because the update may have taken effect although its answer
    // was an error.
    onChanged();
  }

  // With force, the check for a running run is skipped. The dialog about a stale run uses this
  // after the user has agreed to start another.
  async function runNow(force = false): Promise<void> {
    if (runNowPending.current) return;
    runNowPending.current = true;
    try {
      // A run must not depend on whether the earlier ones can be listed.
      const runs = force ? [] : await zarn.cron.listRuns(id, BUSY_CHECK_RUNS, scope).catch(() => []);
      const running = runs.find(({ status }) => status === 'running');
      if (!running) await executeRunNow();
      else if (!running.active) setConfirmRunBusy({ mode: 'stale' });
      else setConfirmRunBusy({ mode: 'active', conversationId: running.sessionId?.trim() || conversationId });
    } catch (error) {
      onError(friendlyIpcErrorMessage(error, '立即执行失败'));
    } finally {
      // Also released when a dialog opens. Otherwise the confirmed call of runNow would return at
      // once.
      runNowPending.current = false;
    }
  }

  // Catches nothing itself, so a failure ends up in the error handling of runNow.
  async function executeRunNow(): Promise<void> {
    const owner = folderOwnerOf(useAppStore.getState(), conversationId);
    // Only runs on this computer have to settle unsaved files first. If that returns false, the
    // run is dropped without a notice.
    if (scope === 'my-pc' && !(await settleUnsavedFiles([], { text: task.prompt, dockElements: [], owner }))) return;
    await zarn.cron.runNow(id, scope);
    // A task without a conversation offers nowhere to go, so the user stays here and is told where
    // the result will appear.
    if (!conversationId) return stayOnPage('已开始执行');
    showToast('已开始执行', 2000);
    openTaskConversation(conversationId);
  }

  function openTaskConversation(target: string | undefined): void {
    if (target) void openConversation(target);
    else stayOnPage('任务正在执行');
  }

  function stayOnPage(notice: string): void {
    showToast(`${notice}，结果会推送到任务对话`, 3000);
    onChanged();
  }

  // Handles its own failure, so the promise given to the dialog resolves either way and the dialog
  // closes in both cases.
  async function remove(): Promise<void> {
    try {
      await zarn.cron.remove(id, scope);
      onChanged();
    } catch (error) {
      onError(friendlyIpcErrorMessage(error, '删除任务失败，请重试'));
    }
    setDeleting(false);
  }

  // The task is passed as the options too: its nextRunAt keeps an expression that can't be read
  // here from being shown with a warning.
  const schedule = scheduleText(task.schedule, task);
  return (
    <>
      <Card
        testId="task-card"
        icon={<TaskCardIcon name={name} />}
        title={name}
        onOpen={() => onEdit(task)}
        description={
          <>
            {task.isWithheld && !enabled && <span className={styles.withheld}>由助手创建或修改，尚未启用</span>}
            {visibleText(task.prompt)}
          </>
        }
        actions={
          <Toggle
            checked={enabled}
            label={enabled ? '已启用' : '已停用'}
            title={enabled ? '停用' : '启用'}
            disabled={wanted !== undefined}
            onChange={() => void toggle()}
          />
        }
        footer={
          <>
            <Clock aria-hidden />
            <span className={styles.schedule} title={schedule}>
              {schedule}
            </span>
            <div className={styles.controls}>
              <IconButton icon={Play} label="立即执行" onClick={() => void runNow()} />
              <IconButton
                icon={Ellipsis}
                label="更多"
                aria-haspopup="menu"
                aria-expanded={!!menuAt}
                onClick={({ currentTarget }) => {
                  // Measures the button, not the icon inside it that may have been clicked, so the
                  // menu opens at the button's lower left corner.
                  const { left, bottom } = currentTarget.getBoundingClientRect();
                  setMenuAt({ x: left, y: bottom });
                }}
              />
            </div>
          </>
        }
      />
      {menuAt && (
        <PointMenu at={menuAt} onClose={() => setMenuAt(undefined)}>
          {conversationId && (
            <MenuItem icon={<MessageSquare />} onSelect={() => openTaskConversation(conversationId)}>
              打开任务对话
            </MenuItem>
          )}
          <MenuItem icon={<History />} onSelect={() => onShowRuns(task)}>
            运行记录
          </MenuItem>
          <MenuItem icon={<Pencil />} onSelect={() => onEdit(task)}>
            编辑
          </MenuItem>
          <MenuSeparator />
          <MenuItem icon={<Trash2 />} danger onSelect={() => setDeleting(true)}>
            删除
          </MenuItem>
        </PointMenu>
      )}
      {confirmRunBusy && (
        <RunBusyConfirmDialog
          taskName={name}
          mode={confirmRunBusy.mode}
          onCancel={() => setConfirmRunBusy(undefined)}
          onConfirm={() => {
            setConfirmRunBusy(undefined);
            // Still reads the value of this render, so clearing the state first doesn't lose the
            // mode or the conversation.
            if (confirmRunBusy.mode === 'active') openTaskConversation(confirmRunBusy.conversationId);
            else void runNow(true);
          }}
        />
      )}
      {isDeleting && <DeleteCronConfirmDialog taskName={name} onCancel={() => setDeleting(false)} onConfirm={remove} />}
    </>
  );
});

function TaskCardIcon({ name }: { name: string }) {
  // Destructuring takes a whole code point, so an emoji at the start isn't split. A blank name
  // gives the default letter.
  const [letter = '任'] = name.trim();
  const background = `hsl(${characterHueOf(name)} 68% 52%)`;
  return <span className={styles.icon} style={{ background }} data-letter={letter.toLocaleUpperCase()} aria-hidden />;
}

/*
 * Shows the scheduled tasks of one scope at a time, the cloud computer or the local one, and opens
 * the dialogs that edit tasks or list their runs. The task lists of both scopes live in a store
 * that the page creates for itself. An effect loads the chosen scope, then keeps it fresh with a
 * timer and, for local tasks, with change events. Cards and the editor dialog report back through
 * `relist`, which reads the current scope again. The search only filters what is rendered, and
 * both lists are saved to `localStorage` when the browser is idle.
 */
import { Clock, Cloud, History, MessageSquare, Monitor, Pencil, Plus, SearchX } from 'lucide-react';
import { useCallback, useEffect, useState } from 'react';
import { useNavigate } from 'react-router-dom';
import { useStore } from 'zustand';
import type { CronScope, CronTask } from '#shared/cron/cron';
import { stripCronScheduleNameSuffix } from '#shared/cron/job-names';
import { friendlyIpcErrorMessage } from '../bridge/errors.ts';
import { zarn } from '../bridge/zarn.ts';
import { showToast, useAppStore, userSwitch } from '../store/index.ts';
import { Button } from '../ui/button.tsx';
import { Menu, MenuItem } from '../ui/menu.tsx';
import { CardGrid } from '../ui/page/card-grid.tsx';
import { PageFrame } from '../ui/page/page-frame.tsx';
import { EmptyState, FailedState, LoadingState } from '../ui/page/page-state.tsx';
import { PageTabs } from '../ui/page/page-tabs.tsx';
import { SearchField } from '../ui/page/search-field.tsx';
import { useAction } from '../ui/use-action.ts';
import { TaskEditorModal } from './editor/task-editor-modal.tsx';
import { TaskRunsModal } from './runs/task-runs-modal.tsx';
import { TaskCard, scopeLabel } from './task-card.tsx';
import { createTaskLists } from './task-lists.ts';
import { SCHEDULED_TASKS_KEY, writeSnapshot } from './task-snapshot.ts';
import styles from './automation-page.module.css';

/**
 * Fills the page when no tasks are loaded, and otherwise stands above the tasks that are still
 * listed from before.
 */
const CLOUD_CRON_UNAVAILABLE_HINT = '云电脑环境正在准备中，请稍后重试。';
const LOCAL_CRON_UNAVAILABLE_HINT = '本地电脑环境正在准备中，请稍后重试。';
/** The cloud doesn't announce its changes, and a scope that was unavailable doesn't announce its return. */
const POLL_MS = 30_000;
/** Long enough for a user who has been waiting for a hanging request and looks elsewhere. */
const FAILURE_MS = 10_000;

/**
 * `as const` keeps the ids as literal types. As plain strings they would not fit the `CronScope`
 * that `PageTabs` is typed with.
 */
const SCOPES = (
  [
    ['cloud-pc', Cloud],
    ['my-pc', Monitor],
  ] as const
).map(([id, Icon]) => ({
  id,
  label: (
    <span className={styles.scope}>
      <Icon aria-hidden />
      {scopeLabel(id)}
    </span>
  ),
}));

userSwitch.register({ storageKeys: [SCHEDULED_TASKS_KEY] });

/** The banner above the cards may be out of sight. */
const showFailure = (text: string) => showToast(text, FAILURE_MS);

export function AutomationPage() {
  // The initializer function makes one store per mount. Calling `createTaskLists` directly as the
  // argument would build another on each render.
  const [store] = useState(() => createTaskLists(zarn.cron.list, localStorage));
  const { lists, errorBanner, showError, refresh } = useStore(store);
  // Read once without subscribing, so a later change of the environment doesn't move the user to
  // another tab.
  const [scope, setScope] = useState<CronScope>(() =>
    useAppStore.getState().environment === '云端' ? 'cloud-pc' : 'my-pc',
  );
  const [search, setSearch] = useState('');
  // One state for both dialogs, so they can't be open together. Without a `task`, the editor
  // creates a new one and the runs dialog covers all tasks.
  const [dialog, setDialog] = useState<{ kind: 'editor' | 'runs'; task?: CronTask }>();
  const chatCreation = useAction();
  const navigate = useNavigate();
  // Changes only with the scope. The effect below depends on it, so an unstable function would
  // restart the timer and reload the list after each render.
  const relist = useCallback(() => void refresh(scope, { silent: true }), [refresh, scope]);
  const edit = useCallback((task: CronTask) => setDialog({ kind: 'editor', task }), []);
  const showRuns = useCallback((task: CronTask) => setDialog({ kind: 'runs', task }), []);
  const closeDialog = () => setDialog(undefined);

  const [localTasks, cloudTasks] = [lists['my-pc'].tasks, lists['cloud-pc'].tasks];
  // Depends on the two task arrays alone, so typing in the search or a changed loading count
  // doesn't write the snapshot again. A scope that isn't loaded yet adds nothing to it.
  useEffect(() => {
    // Saving a long list takes milliseconds, so show it first.
    const idle = requestIdleCallback(() => writeSnapshot(localStorage, [...(localTasks ?? []), ...(cloudTasks ?? [])]));
    // A newer list replaces a write that is still waiting, so an older one can't be saved after
    // it.
    return () => cancelIdleCallback(idle);
  }, [localTasks, cloudTasks]);
  useEffect(() => {
    // Not silent, unlike the reloads that follow: the user has just opened the page or changed the
    // tab.
    void refresh(scope);
    // Ticks are skipped while the window is hidden. After it is shown again, the next tick may be
    // up to 30 seconds away.
    const timer = setInterval(() => !document.hidden && relist(), POLL_MS);
    const stop = scope === 'my-pc' ? zarn.cron.onChanged(relist) : undefined;
    return () => {
      clearInterval(timer);
      stop?.();
    };
  }, [scope, refresh, relist]);

  // Handles its own failure and shows it in the banner, so `chatCreation.run` gets an empty
  // fallback text and serves to disable the button meanwhile. Navigation waits for the chat, and a
  // failure leaves the user on this page.
  async function startChatCreate(): Promise<void> {
    showError('');
    try {
      await useAppStore.getState().startCronChatCreate(scope);
      void navigate('/');
    } catch (error) {
      showError(friendlyIpcErrorMessage(error, '无法通过聊天创建定时任务'));
    }
  }

  // `tasks` is undefined until a list has been loaded, which is not the same as an empty list: the
  // first shows as loading, the second as having no tasks.
  const { tasks, loadingCount, isUnavailable } = lists[scope];
  const hint = scope === 'cloud-pc' ? CLOUD_CRON_UNAVAILABLE_HINT : LOCAL_CRON_UNAVAILABLE_HINT;
  const keyword = search.trim().toLowerCase();
  // An empty keyword is contained in every text, so it keeps all tasks. The line break between
  // name and prompt stops a keyword from matching the end of one joined to the start of the other.
  const shown = (tasks ?? []).filter(({ name, prompt }) =>
    `${stripCronScheduleNameSuffix(name)}\n${prompt}`.toLowerCase().includes(keyword),
  );

  // Used only when there are no tasks to show. The order matters: an unavailable scope may have no
  // list at all, and testing `tasks` first would show it as loading with no way to retry.
  function placeholder() {
    if (isUnavailable) return <FailedState text={hint} onRetry={() => void refresh(scope)} />;
    if (!tasks || loadingCount > 0) return <LoadingState />;
    return <EmptyState icon={Clock} text="还没有定时任务" hint="点击「新建」，让助手按时替你完成重复的工作。" />;
  }

  return (
    <PageFrame
      data-testid="automation-page"
      title="定时任务"
      lead="到了时间，助手自己开始工作。"
      actions={
        <>
          <SearchField placeholder="搜索定时任务" value={search} onChange={setSearch} />
          <Button className={styles.action} onClick={() => setDialog({ kind: 'runs' })}>
            <History aria-hidden />
            全部运行记录
          </Button>
          <Menu
            align="end"
            trigger={
              <Button kind="primary" className={styles.action} disabled={chatCreation.busy}>
                <Plus aria-hidden />
                新建
              </Button>
            }
          >
            <MenuItem icon={<Pencil />} onSelect={() => setDialog({ kind: 'editor' })}>
              手动创建
            </MenuItem>
            <MenuItem icon={<MessageSquare />} onSelect={() => void chatCreation.run(startChatCreate, '')}>
              通过对话创建
            </MenuItem>
          </Menu>
        </>
      }
    >
      <PageTabs<CronScope> label="运行位置" tabs={SCOPES} value={scope} onChange={setScope}>
        {errorBanner && (
          <p className={styles.error} role="alert">
            {errorBanner}
          </p>
        )}
        {isUnavailable && !!tasks?.length && (
          <p className={styles.hint} role="status">
            {hint}
          </p>
        )}
        {!tasks?.length && placeholder()}
        {!!tasks?.length && shown.length === 0 && (
          <EmptyState icon={SearchX} text="没有匹配的定时任务" hint="换个关键词试试" />
        )}
        {shown.length > 0 && (
          <CardGrid cardHeight={156} label="定时任务" items={shown} keyOf={({ id }) => `${scope}:${id}`}>
            {(task) => (
              <TaskCard task={task} onChanged={relist} onError={showFailure} onEdit={edit} onShowRuns={showRuns} />
            )}
          </CardGrid>
        )}
      </PageTabs>
      {dialog?.kind === 'editor' && (
        <TaskEditorModal
          task={dialog.task}
          scope={scope}
          listed={tasks}
          onClose={() => {
            closeDialog();
            // A failed save may still have created the task.
            relist();
          }}
          onSaved={() => {
            closeDialog();
            // A search could hide the task that was just saved.
            setSearch('');
            relist();
          }}
        />
      )}
      {dialog?.kind === 'runs' && <TaskRunsModal task={dialog.task} scope={scope} onClose={closeDialog} />}
    </PageFrame>
  );
}

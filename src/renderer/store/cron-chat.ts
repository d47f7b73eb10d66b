import { type CronScope, type CronTask, TASK_CLOCK_SLACK_MS, type TaskNotice } from '#shared/cron/cron';
import { SerialQueue } from '#shared/lib/async';
import type { StoreContext } from './context.ts';
import { type PageStorage, readStored, writeStored } from './page-storage.ts';

const CRON_CHAT_CAPTURE_KEY = 'zarn.cron-chat-capture';
const CAPTURE_TTL_MS = 30 * 60_000;
const NOTICE_MS = 10_000;

const CRON_CHAT_INPUT_PREFIX = '创建定时任务：';

/** The scheduled tasks that existed when the user set out to create one by chat. Any later one came from that chat. */
interface CronChatCapture {
  scope: CronScope;
  baselineIds: string[];
  startedAt: number;
}

export interface CronChatSlice {
  /** Prepares a new task in which the user describes a scheduled task. Rejects if the environment is unavailable. */
  startCronChatCreate(scope: CronScope): Promise<void>;
  /** Tells the user what has happened to their scheduled tasks, also while there was no window. */
  showTaskNotices(): Promise<void>;
}

function describeNotice(notice: TaskNotice): string {
  const task = `定时任务「${notice.taskName}」`;
  if (notice.kind === 'withheld') return `${task}由助手创建或修改，尚未启用。请在定时任务页查看内容并启用它`;
  const advice = notice.mayReturn
    ? `在它回来之前，任务使用「${notice.folder}」`
    : `任务今后使用「${notice.folder}」，请把需要的文件移到那里`;
  return `${task}的文件夹已不在原处，可能被改名或移走。${advice}`;
}

export function createCronChatSlice({ zarn, windowStorage, get, set, user, showToast }: StoreContext): CronChatSlice {
  // Stamping a task is itself announced as a change.
  const stamping = new SerialQueue();
  zarn.cron.onChanged(() => void stamping.run(stampCronJobsFromChatCapture));
  zarn.cron.onNoticed(() => void showTaskNotices());

  async function showTaskNotices(): Promise<void> {
    // The core gives each notice once, and a sign-in would drop it. The next call comes with the sign-in.
    if (!user.isSignedIn) return;
    const notices = await zarn.cron.takeNotices().catch(() => []);
    showToast(notices.map(describeNotice).join('\n'), NOTICE_MS, { isNotice: true });
  }

  async function stampCronJobsFromChatCapture(): Promise<void> {
    const { signal } = user;
    const capture = readCronChatCapture(windowStorage);
    if (capture?.scope !== 'my-pc') return;
    const { scope, baselineIds, startedAt } = capture;
    const tasks = await zarn.cron.list(scope).catch(() => []);
    const stamped: string[] = [];
    for (const id of findNewCronIdsForCapture(capture, tasks)) {
      if (signal.aborted) return;
      if (await zarn.cron.annotate(id, { scope, source: 'chat' }).catch(() => undefined)) stamped.push(id);
    }
    if (stamped.length === 0 || readCronChatCapture(windowStorage)?.startedAt !== startedAt) return;
    writeStored(windowStorage, CRON_CHAT_CAPTURE_KEY, { ...capture, baselineIds: [...baselineIds, ...stamped] });
  }

  return {
    showTaskNotices,
    async startCronChatCreate(scope) {
      const { signal } = user;
      const target = scope === 'cloud-pc' ? '云端' : '本地';
      if (!(await get().enterEnvironment(target))) throw new Error(get().envError || `无法切换到${target}运行环境`);
      const tasks = await zarn.cron.list(scope).catch(() => []);
      if (signal.aborted) return;
      const capture: CronChatCapture = { scope, baselineIds: tasks.map(({ id }) => id), startedAt: Date.now() };
      writeStored(windowStorage, CRON_CHAT_CAPTURE_KEY, capture);
      get().beginNewConversation({ keepEnvironment: true });
      // A scheduled task would keep full access for good, so it isn't taken over from another draft.
      set(({ usualPermissionProfile }) => ({ permissionProfile: usualPermissionProfile }));
      get().setComposerPrefill(CRON_CHAT_INPUT_PREFIX);
    },
  };
}

function readCronChatCapture(storage: PageStorage): CronChatCapture | undefined {
  const { scope, baselineIds, startedAt } = (readStored(storage, CRON_CHAT_CAPTURE_KEY) ?? {}) as Record<
    string,
    unknown
  >;
  if ((scope !== 'my-pc' && scope !== 'cloud-pc') || !Array.isArray(baselineIds) || typeof startedAt !== 'number')
    return undefined;
  if (Date.now() - startedAt <= CAPTURE_TTL_MS) return { scope, baselineIds: baselineIds.map(String), startedAt };
  storage.removeItem(CRON_CHAT_CAPTURE_KEY);
  return undefined;
}

function findNewCronIdsForCapture({ baselineIds, startedAt }: CronChatCapture, tasks: readonly CronTask[]): string[] {
  // A creation time of 0 means that the agent didn't record one.
  const isRecent = ({ createdAt }: CronTask) => !createdAt || createdAt >= startedAt - TASK_CLOCK_SLACK_MS;
  return tasks.filter((task) => !baselineIds.includes(task.id) && isRecent(task)).map(({ id }) => id);
}

/*
 * Checks the helpers behind the scheduled-tasks page: cron expressions and intervals become
 * Chinese text, form values become schedules and are read back, and runs get names, durations,
 * summaries and day groups. Most tests are tables of input and expected text. The cron helper uses
 * the machine's own time zone, so a zone shows up in a text only where a test sets another one.
 * The last group drives the store of task lists with promises that each test settles by hand,
 * which lets answers arrive in any order.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import type { CronTask, TaskSchedule } from '#shared/cron/cron';
import { localTimeZone } from '#shared/cron/cron-expression';
import { runSummaryOf } from '#shared/cron/run-texts';
import { describeSchedule, scheduleText } from './describe-schedule.ts';
import { isOnlyRunDue } from './editor/schedule-checks.ts';
import {
  type ScheduleForm,
  buildSchedule,
  isShownByForm,
  nextHalfHourClock,
  scheduleToForm,
  validateCronTaskPrompt,
} from './editor/schedule-form.ts';
import { cronRunDisplayName, formatDuration, groupByLocalDay, previewRunSummary } from './runs/run-model.ts';
import { createTaskLists } from './task-lists.ts';
import { writeSnapshot } from './task-snapshot.ts';

const MINUTE = 60_000;
const cron = (expr: string): TaskSchedule => ({ kind: 'cron', expr, timezone: localTimeZone() });

test.each([
  ['0 0 9 ? * MON-FRI', '每个工作日 09:00'],
  ['0 9 * * 0, 3', '每周三、周日 09:00'],
  ['* * * * *', '每1分钟'],
  ['*/15 9-18 * * *', '每天 9点-18点 每15分钟'],
  ['*/15 9,14 * * 6', '每周六 9、14点 每15分钟'],
  ['0 */2 * * *', '每2小时'],
  ['0 */2 * * 1,5', '每周一、周五 每2小时'],
  ['*/30 9-18 * * 1-5', '每个工作日 9点-18点 每30分钟'],
  ['15 */2 * * *', '每2小时'],
  ['*/90 * * * *', '每1小时'],
  ['0 9 15 * *', '每月15日 09:00'],
  ['0 9,14 * * *', '每天 09:00、14:00'],
  ['15 */9 * * 1-5', '每个工作日 00:15、09:15、18:15'],
  ['0 9 5 7 *', '每年7月5日 09:00'],
  ['0 9 * 3 *', ''],
  ['0 9 1,15 * *', '每月1、15日 09:00'],
  ['0 0 */10 * *', '每月1、11、21、31日 00:00'],
  ['0 30 8 5 6 ? 2031', '一次性 · 2031年6月5日 08:30'],
])('describes %s as %s', (expression, text) => {
  expect(describeSchedule(cron(expression))).toBe(text);
});

// Cron steps start again at each full hour or at midnight. A step of 20 divides the hour, so it
// needs no note, but 50 runs at minutes 0 and 50, with a gap of only 10 minutes before the next
// run. The note in brackets tells the user about such gaps.
test.each([
  ['*/20 * * * *', '每20分钟'],
  ['*/50 * * * *', '每50分钟（每小时的0、50分）'],
  ['*/7 9-18 * * *', '每天 9点-18点 每7分钟（每小时从0分算起）'],
  ['0 */23 * * *', '每23小时（每天0、23点）'],
  ['0 */9 * * 1', '每周一 每9小时（0、9、18点）'],
  ['0 9-18/4 * * *', '每天 9点-18点 每4小时'],
])('says when %s starts again', (expr, text) => {
  expect(scheduleText({ kind: 'cron', expr, timezone: localTimeZone() })).toBe(text);
});

// Text that is no cron expression, or has an hour such as 25, gets a warning in front. An
// expression that is valid but has no wording is shown as it is. A known next run time also
// removes the warning, since something was able to read the expression.
test.each([
  ['每天9点', undefined, '无法确定执行时间：每天9点'],
  ['0 25 * * *', undefined, '无法确定执行时间：0 25 * * *'],
  ['0 9 * 3 *', undefined, '0 9 * 3 *'],
  // The gateway may read more than this program.
  ['0 9 * * 5L', 1, '0 9 * * 5L'],
])('%s, which runs next at %s, is shown as %s', (expr, nextRunAt, text) => {
  expect(scheduleText({ kind: 'cron', expr, timezone: localTimeZone() }, { nextRunAt })).toBe(text);
});

test('an interval of the form that cron starts again early is not taken for an exact one', () => {
  const form = { kind: 'interval', value: 50, unit: 'minutes', weekdays: [0, 1, 2, 3, 4, 5, 6] } as const;
  // The copy turns the readonly tuple that "as const" makes into an array that can be changed, as
  // the parameter type wants.
  const schedule = buildSchedule({ ...form, weekdays: [...form.weekdays] })!;
  expect(scheduleText(schedule)).toBe('每50分钟（每小时的0、50分）');
  expect(scheduleToForm(schedule)).toEqual(form);
  // The cloud's own intervals are exact.
  expect(scheduleText({ kind: 'interval', everyMs: 50 * MINUTE })).toBe('每50分钟');
});

test('a task of another time zone says so, and keeps its zone when the form is saved', () => {
  // Picks a zone that differs from the machine's on every computer, so the test also holds where
  // the local zone is Tokyo.
  const elsewhere = localTimeZone() === 'Asia/Tokyo' ? 'Asia/Shanghai' : 'Asia/Tokyo';
  const schedule: TaskSchedule = { kind: 'cron', expr: '0 9 * * *', timezone: elsewhere };
  expect(scheduleText(schedule)).toMatch(/^每天 09:00（.+时间）$/);
  expect(scheduleText({ ...schedule, timezone: localTimeZone() })).toBe('每天 09:00');
  const form = { kind: 'daily', time: '09:30', weekdays: [1] } as const;
  // The third argument is the schedule being edited. Its zone wins over the local one; otherwise a
  // mere change from 09:00 to 09:30 would also move the task to another zone.
  expect(buildSchedule({ ...form, weekdays: [1] }, 'local', schedule)).toMatchObject({ timezone: elsewhere });
});

// The largest unit that divides the interval evenly is used: 90 minutes is no whole number of
// hours and stays in minutes, while 2880 minutes is exactly 2 days.
test.each([
  [20_000, '每 20 秒'],
  [90 * MINUTE, '每90分钟'],
  [2880 * MINUTE, '每2天'],
])('describes an interval of %d ms as %s', (everyMs, text) => {
  expect(describeSchedule({ kind: 'interval', everyMs })).toBe(text);
});

test.each<ScheduleForm>([
  { kind: 'daily', time: '09:05', weekdays: [2, 3, 4] },
  { kind: 'interval', value: 2, unit: 'hours', weekdays: [0], windowStart: '09:00', windowEnd: '18:00' },
  { kind: 'once', at: '2031-06-05T08:30' },
])('the form %o survives being saved', (form) => {
  expect(scheduleToForm(buildSchedule(form, 'cloud')!, 'cloud')).toEqual(form);
});

// One reason for each row: no weekday is chosen, the value is not whole, 24 hours is too long for
// an hourly interval, the window has a start but no end, and the date is missing.
test.each<ScheduleForm>([
  { kind: 'daily', time: '09:00', weekdays: [] },
  { kind: 'interval', value: 0.5, unit: 'hours' },
  { kind: 'interval', value: 24, unit: 'hours' },
  { kind: 'interval', value: 1, unit: 'hours', windowStart: '09:00' },
  { kind: 'once', at: 'T09:00' },
])('the form %o gives no schedule', (form) => {
  expect(buildSchedule(form, 'cloud')).toBeUndefined();
});

// Only plain times on weekdays fit the form here. A day of the month, the "5L" weekday and an hour
// range with a step would be lost on saving, so the form must not claim to show them.
test('knows which schedules the form cannot show', () => {
  const shown = ['0 9 * * 2-4', '0 9 1 * *', '0 9 * * 5L', '0 9-18/2 * * *'].map((expr) =>
    isShownByForm(cron(expr), 'local'),
  );
  expect(shown).toEqual([true, false, false, false]);
});

test('proposes the next half hour', () => {
  // A clock that is exactly on the half hour moves on, so 09:00:00 gives 09:30 and not 09:00.
  // 23:45 wraps to 00:00, and the result carries no date. Strings without a zone are parsed as
  // local time.
  const clocks = ['09:00:00', '09:29:59', '23:45:00'].map((time) => nextHalfHourClock(new Date(`2026-06-15T${time}`)));
  expect(clocks).toEqual(['09:30', '09:30', '00:00']);
});

test('a change of a one-time task comes too late once its time has passed, unless the task is off', () => {
  const once = (runAt: number): TaskSchedule => ({ kind: 'once', runAt });
  // The future time is a whole minute away, so that a slow test run can't let it pass before the
  // check.
  const [past, future] = [Date.now() - 1000, Date.now() + MINUTE];
  expect(isOnlyRunDue({ enabled: true, schedule: once(past) })).toBe(true);
  expect(isOnlyRunDue({ enabled: true, schedule: once(future) })).toBe(false);
  expect(isOnlyRunDue({ enabled: false, schedule: once(past) })).toBe(false);
});

test('checks the prompt', () => {
  expect(validateCronTaskPrompt('周报', '  ')).toBe('请填写任务内容');
  // The prompt has 4 characters, one more than the limit.
  expect(validateCronTaskPrompt('周报', '写好周报', { maxChars: 3 })).toBe('任务内容不能超过 3 字');
  expect(validateCronTaskPrompt('周报', '每周写周报')).toContain('调度用语');
  expect(validateCronTaskPrompt('周报', '每周写周报', { skipGatewayKeywordGuard: true })).toBeUndefined();
});

test('a duration has the unit that fits its length', () => {
  // 59,800 ms rounds to 60 seconds and must carry over into "1分00秒" instead of showing 60 seconds.
  // An end before the start gives an empty text.
  const durations = [3456, 12_345, 59_800, 307_000, 65 * MINUTE, -1].map((end) => formatDuration(0, end));
  expect(durations).toEqual(['3.5秒', '12秒', '1分00秒', '5分07秒', '1小时05分', '']);
});

test('a summary is shown as plain text, cut between characters', () => {
  expect(previewRunSummary('**粗**\n `码`')).toBe('粗 码');
  // Tildes, underscores and ">" also occur in ordinary text. The two single tildes here must not
  // be taken for a pair of marks.
  const numbers = '今天 3~8℃，风力 4~5 级，毛利率 > 20%，见 sales_2026_01.xlsx';
  expect(previewRunSummary(numbers)).toBe(numbers);
  // The address alone is longer than the preview, so links must be reduced to their label before
  // the text is cut. Otherwise the words after the link would be lost.
  expect(previewRunSummary(`[月报](https://example.com/?signature=${'a'.repeat(600)})已发出`)).toBe('月报已发出');
  // Each emoji takes two UTF-16 units, so 80 of them have a length of 160. The limit counts whole
  // characters, and a cut by units could split one in half.
  expect([80, 81].map((count) => previewRunSummary('😀'.repeat(count)))).toEqual([
    '😀'.repeat(80),
    `${'😀'.repeat(80)}…`,
  ]);
});

test('a failed run says why in plain words', () => {
  const failed = { id: 'r', taskId: 't', startedAt: 0, status: 'failed', scope: 'my-pc' } as const;
  const summaries = [
    'upstream connect failed: read ECONNRESET',
    '连接超时（未收到 connection.ack）',
    '报告写到一半，网络断了',
  ];
  // Known technical messages are replaced by advice. Other text passes unchanged, even if it
  // mentions the network, because it may be the assistant's own report.
  expect(summaries.map((summary) => runSummaryOf({ ...failed, summary }))).toEqual([
    '模型服务连接失败，请检查网络或代理',
    '助手启动的时间过长，请稍后重试',
    '报告写到一半，网络断了',
  ]);
});

test('a run of a deleted task has a name', () => {
  // A random id belongs to no task, so the fallback name is used.
  expect(cronRunDisplayName(crypto.randomUUID())).toBe('已删除的任务');
});

test('runs are grouped by their local day', () => {
  const days = ['2026-01-01T08:00', '2026-01-01T00:00', '2025-12-31T23:59', '2025-12-30T09:00'].map(Date.parse);
  // The first entry also serves as the current time. Midnight still counts as today, while one
  // minute earlier is yesterday, although the year differs.
  const groups = groupByLocalDay(days, (time) => time, days[0]);
  expect(groups.map(({ label, items }) => `${label} ${items.length}`)).toEqual([
    '今天 2',
    '昨天 1',
    '2025年12月30日 1',
  ]);
});

describe('the list of tasks', () => {
  const stored = new Map<string, string>();
  const storage = {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: stored.set.bind(stored),
    removeItem() {},
  };
  // Each call of list waits here until a test settles it. The index is the order of the calls, not
  // of the answers.
  const calls: { resolve(tasks: CronTask[]): void; reject(): void }[] = [];
  const list = () => new Promise<CronTask[]>((resolve, reject) => calls.push({ resolve, reject }));
  const task: CronTask = {
    id: 'a',
    name: '',
    prompt: '',
    schedule: cron(''),
    enabled: true,
    createdAt: 1,
    scope: 'my-pc',
    isWithheld: true,
  };
  // Empties the array in place, so calls[0] is the first listing of the current test. The stored
  // map is not emptied and keeps what a test writes.
  beforeEach(() => void calls.splice(0));

  test('ignores an overtaken answer', async () => {
    const store = createTaskLists(list, storage);
    const { refresh } = store.getState();
    const [older, newer] = [refresh('my-pc'), refresh('my-pc')];
    calls[1]!.resolve([task]);
    await newer;
    // The newer answer is already in the list, but the older listing still counts as loading until
    // it settles.
    expect(store.getState().lists['my-pc'].loadingCount).toBe(1);
    calls[0]!.resolve([]);
    await older;
    // The older answer has a lower sequence number, so its empty list is dropped. It still lowers
    // the count to 0.
    expect(store.getState().lists['my-pc']).toMatchObject({ tasks: [task], loadingCount: 0 });
  });

  test("keeps its tasks when it can't be read again", async () => {
    const store = createTaskLists(list, storage);
    const { refresh } = store.getState();
    const first = refresh('my-pc');
    calls[0]!.resolve([task]);
    await first;
    // A silent listing leaves loadingCount alone, so the failure changes nothing but
    // isUnavailable.
    const failing = refresh('my-pc', { silent: true });
    calls[1]!.reject();
    await failing;
    expect(store.getState().lists['my-pc']).toEqual({ tasks: [task], loadingCount: 0, isUnavailable: true });
  });

  test('is restored on the next visit', () => {
    writeSnapshot(storage, [task]);
    // Compares only the given fields, since restoring a task fills in others, such as updatedAt
    // from createdAt and "manual" as the source.
    expect(createTaskLists(list, storage).getState().lists['my-pc'].tasks).toMatchObject([task]);
  });
});

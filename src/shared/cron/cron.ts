import type { DevuMode } from '../chat/chat.ts';

export const CRON_TASK_NAME_MAX_CHARS = 60;
export const CRON_TASK_PROMPT_MAX_CHARS = 10_000;
/** How much earlier than the request for it a task may seem to be created, because the clocks differ. */
export const TASK_CLOCK_SLACK_MS = 5000;

/** Where a task runs: on this computer or on the user's computer in the cloud. */
export type CronScope = 'my-pc' | 'cloud-pc';
/** Whether the task was created in the task editor or by the agent in a conversation. */
export type CronSource = 'manual' | 'chat';

export type TaskSchedule =
  | { kind: 'once'; runAt: number }
  | IntervalSchedule
  /** An empty expression means no recurring schedule. */
  | { kind: 'cron'; expr: string; timezone: string };

export interface IntervalSchedule {
  kind: 'interval';
  everyMs: number;
  /** From 0 (Sunday) to 6. Omit for every day. */
  weekdays?: number[];
  /** Whole hours such as "09:00"; both or neither. */
  windowStart?: string;
  windowEnd?: string;
}

export type CronRunStatus = 'running' | 'success' | 'failed' | 'pending';

export interface CronTask {
  id: string;
  name: string;
  /** Sent to the agent on each run. */
  prompt: string;
  schedule: TaskSchedule;
  enabled: boolean;
  createdAt: number;
  updatedAt?: number;
  scope: CronScope;
  source?: CronSource;
  /** The conversation in which the task runs. */
  conversationId?: string;
  /** The agent has created or changed the task, and it stays off until the user switches it on. */
  isWithheld?: true;
  lastRunAt?: number;
  lastRunStatus?: CronRunStatus;
  nextRunAt?: number;
}

/** What the user has to know about a task. */
export type TaskNotice =
  /** It waits, switched off, until the user has approved it. */
  | { kind: 'withheld'; taskName: string }
  /** Its folder is gone, and it goes on in `folder`, perhaps until the lost one is back. */
  | { kind: 'folder-lost'; taskName: string; folder: string; mayReturn: boolean };

export interface CronTaskInput {
  name: string;
  prompt: string;
  schedule: TaskSchedule;
  enabled?: boolean;
  scope?: CronScope;
  source?: CronSource;
  devuMode?: DevuMode;
}

export type CronTaskPatch = Partial<Omit<CronTaskInput, 'devuMode'>>;

export interface CronRun {
  id: string;
  taskId: string;
  startedAt: number;
  finishedAt?: number;
  status: CronRunStatus;
  /** The user has stopped the run. Its status is "failed". */
  isStopped?: true;
  /** The answer, or why the run failed. */
  summary?: string;
  taskName?: string;
  scope?: CronScope;
  /** The conversation in which the task ran. */
  sessionId?: string;
  consumedPoints?: number;
  /** The run is still being tracked. */
  active?: true;
}

/*
 * Writes past tasks into a session store by appending the entries of finished turns to their logs.
 * Old tasks are short and get their age from a rewritten metadata file, while the named project
 * tasks keep the present time. The day's actions find the named tasks in the window by the
 * exported ids.
 */
import { readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { SESSION_METADATA_FILE } from '#shared/agent/agent-files';
import type { SessionStore } from '../../dev/agent/sessions.ts';
import { writeConversation } from './sessions.ts';

/** The newest tasks, which the sidebar shows first. All are in the project. */
export const PLAN_TASK = 'daily-plan';
export const NOTES_TASK = 'daily-notes';
export const HISTORY_TASK = 'daily-history';
export const REPORTS_TASK = 'daily-reports';
export const PROJECT_TASKS = [PLAN_TASK, NOTES_TASK, HISTORY_TASK, REPORTS_TASK];

const TURNS = 4;
const REPORTS = 12;
/**
 * The metadata counts in seconds, hence also the division of the present time below.
 */
const TWO_YEARS_S = 2 * 365 * 86_400;

interface OldTask {
  /** From 0 for now to 1 for the oldest. */
  age: number;
  /** A folder of files that the task has produced. */
  files?: string;
}

export function writeOldTask(store: SessionStore, id: string, { age, files }: OldTask): void {
  writeConversation(store, { id, turns: TURNS });
  const { folder, log, metadata } = store.get(id)!;
  if (files) {
    // The folder is read here, so its files must exist before the task is written.
    const produced = readdirSync(files).map((name) => ({ name, path: join(files, name) }));
    log.startTurn(`${id}-files`, '写报告');
    log.appendToTurn(`${id}-files`, 'chat.file', { files: produced });
    log.appendToTurn(`${id}-files`, 'chat.final', {});
  }
  // The store would note the present time.
  const time = Date.now() / 1000 - age * TWO_YEARS_S;
  // The spread keeps the other fields of the metadata. Only the title and the times change.
  const aged = { ...metadata, title: `整理 ${id} 的资料`, created_at: time, updated_at: time };
  writeFileSync(join(folder, SESSION_METADATA_FILE), JSON.stringify(aged));
}

interface ProjectTasksSize {
  turns: number;
  report: string;
  toolCallsPerReport: number;
}

export function writeProjectTasks(store: SessionStore, { turns, report, toolCallsPerReport }: ProjectTasksSize): void {
  // The search in the day's actions looks for a turn number that only this conversation reaches.
  writeConversation(store, { id: HISTORY_TASK, turns });
  const { log } = store.create(REPORTS_TASK, { title: '季度报告' });
  for (let number = 0; number < REPORTS; number += 1) {
    const turn = `${REPORTS_TASK}-${number}`;
    log.startTurn(turn, `写第 ${number} 份报告`);
    for (let call = 0; call < toolCallsPerReport; call += 1) {
      // The id pairs a call with its result and has to differ for each call, as in
      // daily-reports-0-0 and daily-reports-0-1.
      const tool = { name: 'read_file', tool_call_id: `${turn}-${call}` };
      log.appendToTurn(turn, 'chat.tool_call', { tool_call: { ...tool, arguments: { path: `报告 ${call}.md` } } });
      log.appendToTurn(turn, 'chat.tool_result', {
        tool_name: tool.name,
        tool_call_id: tool.tool_call_id,
        result: '一行内容。\n'.repeat(20),
      });
    }
    // The report follows all tool calls of its turn, and the final entry then ends the turn.
    log.appendToTurn(turn, 'chat.delta', { content: report });
    log.appendToTurn(turn, 'chat.final', {});
  }
  for (const id of [PLAN_TASK, NOTES_TASK]) writeConversation(store, { id, turns: TURNS });
}

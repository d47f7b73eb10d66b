/*
 * Builds a user's data folder of a chosen size straight on disk, then runs the application once so
 * that its indexing is done beforehand. The order follows the dependencies: the project's files
 * come before the tasks that list them, and the two JSON files come after all tasks, when each
 * one's workspace is known. SMALL and HEAVY go through the same steps and differ only in their
 * values.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import systemPath, { join } from 'node:path';
import { resolveDovrinSkillsDir } from '#core/skills';
import { FolderRules } from '#core/workspaces';
import { DEFAULT_TASK_WORKSPACE_NAME, type Workspace } from '#shared/files/workspace';
import { longAnswer, markdownAnswer } from '../../dev/cloud/model-texts.ts';
import type { TestComputer } from '../support/application.ts';
import { writeCloudStore } from './cloud-store.ts';
import { PROJECT_TASKS, writeOldTask, writeProjectTasks } from './data-tasks.ts';
import { writeFiles } from './file-tree.ts';
import { writeSkill } from './installed-skills.ts';
import { fillJobTable, waitForTaskFolders } from './scheduled.ts';
import { openSessions, userFolder } from './sessions.ts';
import { AGENT_IS_READY, openApplication } from './windows.ts';

export interface DataSize {
  tasks: number;
  cloudTasks: number;
  /** Each has 100 files. */
  projectFolders: number;
  /** How many of them a task has produced. */
  producedFolders: number;
  /** The turns of the longest conversation. */
  turns: number;
  /** Each answer of the task with the longest ones. */
  report: string;
  /**
   * These are the calls in each turn of the reports task. With 200, its 12 turns hold 2,400 calls.
   */
  toolCallsPerReport: number;
  scheduledTasks: number;
  scheduledRuns: number;
  skills: number;
}

/** After a few weeks. */
export const SMALL: DataSize = {
  tasks: 30,
  cloudTasks: 5,
  projectFolders: 1,
  producedFolders: 1,
  turns: 20,
  report: markdownAnswer('季度报告', undefined),
  toolCallsPerReport: 2,
  scheduledTasks: 2,
  scheduledRuns: 15,
  skills: 2,
};

/** After two years of heavy use. */
export const HEAVY: DataSize = {
  tasks: 5000,
  cloudTasks: 500,
  projectFolders: 1000,
  producedFolders: 200,
  turns: 3000,
  report: longAnswer(),
  toolCallsPerReport: 200,
  scheduledTasks: 100,
  scheduledRuns: 20_000,
  skills: 80,
};

const CLOUD_TURNS = 4;
/**
 * For HEAVY, this makes 100,000 files in the project.
 */
const FILES_PER_FOLDER = 100;
/** The other tasks have a folder of their own. */
const TASKS_PER_PROJECT_TASK = 6;

/** Fills the signed-in user's data folder, and starts the application until it has indexed everything. */
export async function fillDataFolder(computer: TestComputer, size: DataSize): Promise<void> {
  const user = await userFolder(computer);
  await writeCloudStore(computer, size.cloudTasks, CLOUD_TURNS);
  await fillJobTable(computer, size.scheduledTasks, size.scheduledRuns);
  const skills = resolveDovrinSkillsDir(user);
  for (let index = 0; index < size.skills; index += 1) await writeSkill(join(skills, `own-${index}`), `own-${index}`);

  const project = workspace(join(computer.dir, '资料库'), { name: '资料库', origin: 'user-registered' });
  const folders = Array.from({ length: size.projectFolders }, (_, index) => join(project.hostPath, `第 ${index} 期`));
  for (const folder of folders) await writeFiles(folder, FILES_PER_FOLDER, (file) => `报告 ${file}.md`);

  const store = await openSessions(computer);
  // An iterator hands out each folder once. HEAVY has 834 project tasks for 200 folders, so the
  // first 200 of them get one each. After that, next() gives undefined and the task has no files.
  const produced = folders.slice(0, size.producedFolders).values();
  const workspaces = [project];
  // The named tasks get their places here, although they are written only after the loop.
  const places: Record<string, string> = Object.fromEntries(PROJECT_TASKS.map((id) => [id, project.id]));
  for (let index = 0; index < size.tasks; index += 1) {
    const id = `task-${index}`;
    const isInProject = index % TASKS_PER_PROJECT_TASK === 0;
    // The age falls from 1 for the first task to almost 0. The last of 5,000 gets 0.0002, about
    // three and a half hours of the two years, so it is still older than the named tasks.
    writeOldTask(store, id, { age: 1 - index / size.tasks, files: isInProject ? produced.next().value : undefined });
    if (isInProject) {
      places[id] = project.id;
      continue;
    }
    const own = workspace(join(computer.dir, '任务', id), { name: DEFAULT_TASK_WORKSPACE_NAME, kind: 'default' });
    await mkdir(own.hostPath, { recursive: true });
    workspaces.push(own);
    places[id] = own.id;
  }
  // These follow the old tasks and keep the time of their writing, which makes them the newest.
  writeProjectTasks(store, size);
  await writeFile(join(user, 'workspaces.json'), JSON.stringify(workspaces));
  await writeFile(join(user, 'cron-session-workspaces.json'), JSON.stringify(places));
  await settle(computer);
}

function workspace(hostPath: string, fields: Pick<Workspace, 'name' | 'kind' | 'origin'>): Workspace {
  // The id is derived from the path by the application's own rules, so that the places written
  // above match the workspaces that it knows.
  return { id: new FolderRules(systemPath).workspaceId(hostPath), hostPath, runtimePath: hostPath, ...fields };
}

async function settle(computer: TestComputer): Promise<void> {
  const { page, close } = await openApplication(computer);
  await page.timeWhen(AGENT_IS_READY);
  await waitForTaskFolders(page);
  // The loop ends when no indexing is reported or it is no longer active. Closing earlier would
  // leave the rest of the work to the next start, which is measured.
  await page.evaluate(`(async () => {
    while ((await zarn.files.listConversationArtifacts()).indexing?.active) {
      await new Promise((resolve) => setTimeout(resolve, 500));
    }
  })()`);
  await close();
}

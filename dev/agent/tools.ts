/*
 * Defines the tools offered to the model and derives the schemas sent to it from the same table,
 * so a new entry is announced automatically. A tool's `permission` only computes a level; the
 * `run` methods here don't check it, so the caller has to settle it first. File tools resolve
 * their path through one helper in both steps, so the path that was judged is the path that is
 * used. Failures are thrown, while an empty result is replaced by a short note.
 */
import { existsSync } from 'node:fs';
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import { basename, dirname, isAbsolute, relative, resolve, sep } from 'node:path';
import { cronCreateJob } from './cron-tool.ts';
import { createWordFile, readWorkbookText } from './office-files.ts';
import { planExperts } from './plan-experts.ts';
import { runCommand } from './run-command.ts';
import type { Level, Permissions } from './settings.ts';
import type { Arguments, AskedQuestion, Tool, ToolContext } from './tool.ts';

const TEXT = { type: 'string' };
/**
 * Counted in bytes, not characters.
 */
const FILE_LIMIT = 100_000;
const ENTRY_LIMIT = 1_000;

/**
 * The schema doesn't guarantee what the model sends, so the type is checked at run time. An empty
 * string passes, which lets `write_file` create an empty file.
 */
function text(args: Arguments, name: string): string {
  const value = args[name];
  if (typeof value !== 'string') throw new Error(`缺少参数 ${name}`);
  return value;
}

function pathOf(args: Arguments, context: ToolContext): string {
  // An absolute path replaces the project folder as the base, so the result can lie anywhere.
  // Without a path it is the project folder itself, which is what `list_directory` shows by
  // default.
  return resolve(context.projectDir, typeof args.path === 'string' ? args.path : '.');
}

function isWithin(folder: string, path: string): boolean {
  const relativePath = relative(folder, path);
  // For the folder "/p", "/p/a" gives "a" and "/p" gives an empty string, both within; "/q" gives
  // "../q", which is not. The separator in the test keeps a file named "..a" inside. On Windows, a
  // path on another drive stays absolute.
  return !isAbsolute(relativePath) && relativePath !== '..' && !relativePath.startsWith(`..${sep}`);
}

function readPermission(args: Arguments, context: ToolContext, permissions: Permissions): Level {
  const path = pathOf(args, context);
  // Checked before the project folder, so a closed folder inside the project is still denied.
  if (permissions.closed.read.some((folder) => isWithin(folder, path))) return 'deny';
  return [context.projectDir, ...context.trustedDirs].some((folder) => isWithin(folder, path))
    ? 'allow'
    : permissions.read;
}

export const TOOLS: Record<string, Tool> = {
  read_file: {
    description:
      'Read a text file, or the first sheet of an Excel workbook. Relative paths start at the project folder.',
    parameters: { path: TEXT },
    required: ['path'],
    permission: readPermission,
    async run(args, context) {
      const content = await readFile(pathOf(args, context));
      // Must come before the zero-byte check, since a workbook is a binary ZIP archive and would
      // be refused as not being text.
      if (/\.xlsx$/i.test(pathOf(args, context))) return { output: readWorkbookText(content) };
      if (content.includes(0)) throw new Error('不是文本文件');
      const output = content.subarray(0, FILE_LIMIT).toString('utf8');
      // A file of 250,000 bytes yields its first 100,000 and a note with the full size, so the
      // model knows that the rest is missing.
      return { output: content.length > FILE_LIMIT ? `${output}\n…（共 ${content.length} 字节，其余未读取）` : output };
    },
  },
  write_file: {
    description: 'Create a text file or a Word document (.docx), or replace its content.',
    parameters: { path: TEXT, content: TEXT },
    required: ['path', 'content'],
    permission(args, context, { write, closed }) {
      const path = pathOf(args, context);
      // Closed folders come first here too, so neither a confirmation nor an "allow" setting opens
      // them.
      if (closed.write.some((folder) => isWithin(folder, path))) return 'deny';
      // The files of a task without a folder are in the workspace, too.
      const isOwnFile = isWithin(context.workspace, path) && !isWithin(context.projectDir, path);
      // With the workspace "/w" and the project "/w/t", writing "/w/config.yaml" asks every time,
      // even if `write` is "allow", whereas "/w/t/a.md" follows the setting. Unlike reading,
      // writing in the project has no automatic "allow".
      return isOwnFile ? 'always-ask' : write;
    },
    async run(args, context) {
      const path = pathOf(args, context);
      // Has to be determined before the write, after which the file exists in any case. Only new
      // files are reported to the user, not replaced ones.
      const isNew = !existsSync(path);
      await mkdir(dirname(path), { recursive: true });
      const content = text(args, 'content');
      await writeFile(path, /\.docx$/i.test(path) ? createWordFile(content) : content);
      return { output: `已写入 ${path}`, ...(isNew && { file: { name: basename(path), path } }) };
    },
  },
  list_directory: {
    description: 'List a folder; names of folders end in a slash.',
    parameters: { path: TEXT },
    required: [],
    permission: readPermission,
    async run(args, context) {
      const entries = await readdir(pathOf(args, context), { withFileTypes: true });
      // The slash is added before sorting, so it takes part in the order. Names beyond the first
      // 1,000 are left out.
      const names = entries.map((entry) => (entry.isDirectory() ? `${entry.name}/` : entry.name)).sort();
      return { output: names.slice(0, ENTRY_LIMIT).join('\n') || '（空文件夹）' };
    },
  },
  run_command: {
    description: 'Run a command line in the project folder and wait for its end.',
    parameters: { command: TEXT },
    required: ['command'],
    // The level is the same for every command; the command line isn't examined.
    permission: (_args, _context, permissions) => permissions.run,
    async run(args, context) {
      const { code, output } = await runCommand(text(args, 'command'), context.projectDir, context.signal);
      // The command's output goes into the error, so the reason for the failure isn't lost.
      // Trimming removes the leading line break when there was no output.
      if (code !== 0) throw new Error(`${output}\n退出码 ${code}`.trim());
      return { output: output || '（没有输出）' };
    },
  },
  ask_user: {
    description: 'Ask the user one or more questions and wait for the answers.',
    parameters: {
      questions: {
        type: 'array',
        items: {
          type: 'object',
          properties: {
            question: TEXT,
            header: TEXT,
            multi_select: { type: 'boolean' },
            options: {
              type: 'array',
              items: { type: 'object', properties: { label: TEXT, description: TEXT }, required: ['label'] },
            },
          },
          required: ['question'],
        },
      },
    },
    required: ['questions'],
    async run(args, context) {
      // Only the array itself is checked; the cast below doesn't verify the questions in it.
      if (!Array.isArray(args.questions) || !args.questions.length) throw new Error('缺少参数 questions');
      const answers = await context.askUser(args.questions as AskedQuestion[]);
      return {
        output: answers
          .map((answer) => {
            // Choices and free text are merged and empty entries dropped: A and B with the custom
            // input C become "A、B、C".
            const given = [...answer.selected_options, answer.custom_input ?? ''].filter(Boolean);
            return `${answer.question}\n→ ${given.join('、') || '（未回答）'}`;
          })
          .join('\n'),
      };
    },
  },
  use_skill: {
    description: 'Read how to use one of the skills.',
    displayName: '使用技能',
    parameters: { name: TEXT },
    required: ['name'],
    async run(args, context) {
      return { output: context.readSkill(text(args, 'name')) };
    },
  },
  dadezedu_plan_experts: planExperts,
  assign_task: {
    description: 'As the leader of a team, give a task to one member and wait for the reply. They see only the task.',
    displayName: '分派任务',
    parameters: { member: TEXT, task: TEXT },
    required: ['member', 'task'],
    async run(args, context) {
      return { output: await context.assign(text(args, 'member'), text(args, 'task')) };
    },
  },
  cron_create_job: cronCreateJob,
  update_todos: {
    description: 'Show the user the current to-do list of the task; always send the whole list.',
    parameters: {
      todos: {
        type: 'array',
        items: {
          type: 'object',
          properties: {
            id: TEXT,
            content: TEXT,
            activeForm: TEXT,
            status: { type: 'string', enum: ['pending', 'in_progress', 'completed'] },
          },
          required: ['id', 'content', 'status'],
        },
      },
    },
    required: ['todos'],
    async run() {
      // Neither stores nor checks the list; it exists only in the arguments of the call.
      return { output: '任务清单已更新' };
    },
  },
};

/** Tool definitions sent to the model. */
export const TOOL_SCHEMAS = Object.entries(TOOLS).map(([name, { description, parameters, required }]) => ({
  type: 'function',
  function: { name, description, parameters: { type: 'object', properties: parameters, required } },
}));

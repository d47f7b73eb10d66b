/**
 * Checks the untyped value of a plug-in's declaration and returns it typed, or returns the list of
 * what is wrong with it. One `check` closure pushes issues into an array that belongs to the call,
 * and it is handed on to the checkers for file bindings and skills. A faulty field therefore
 * doesn't stop the fields after it from being checked. A separate formatter joins the issues into
 * a single line for a log.
 */
const LAYOUTS = ['overview', 'preview', 'tool'] as const;
const RESERVED_IDS = ['newtab', 'terminal', 'overview'];

export type DockLayout = (typeof LAYOUTS)[number];

export interface DockFileBinding {
  /** In lower case, with the dot. */
  extensions: string[];
  /**
   * The higher number wins when several plug-ins bind the same extension. The registry assumes 100
   * if it is absent.
   */
  priority?: number;
  label?: string;
}

export interface DockPluginDeclaration {
  schemaVersion: 1;
  id: string;
  version: string;
  title: string;
  icon?: string;
  /** Whether the new-tab page offers the plug-in. */
  entryMenu: boolean;
  /** Whether a conversation has at most one tab of the plug-in. */
  singleton: boolean;
  layout?: DockLayout;
  viewLabel?: string;
  fileBindings?: DockFileBinding[];
  skills?: { dir: string; slug: string }[];
  /** Each written as "surface.command". */
  agentCommands?: string[];
}

interface Issue {
  field: string;
  message: string;
}

/**
 * Records an issue if `isValid` is false and returns `isValid`, so that a caller can skip checks
 * that depend on it.
 */
type Check = (isValid: boolean, field: string, message: string) => boolean;

const json = JSON.stringify;
const asText = (value: unknown) => String(value);
const isFilled = (value: unknown): value is string => typeof value === 'string' && value.trim() !== '';
const matches = (value: unknown, pattern: RegExp) => typeof value === 'string' && pattern.test(value);
/**
 * `Object` turns null and undefined into an empty object, so destructuring a broken list entry
 * can't throw. The entry then fails for its missing fields.
 */
const fieldsOf = (value: unknown) => Object(value) as Record<string, unknown>;

export function validateDockPluginDeclaration(
  value: unknown,
): { ok: true; declaration: DockPluginDeclaration } | { ok: false; issues: Issue[] } {
  if (typeof value !== 'object' || value === null) {
    return { ok: false, issues: [{ field: '', message: '声明文件必须是 JSON 对象' }] };
  }
  const issues: Issue[] = [];
  const check: Check = (isValid, field, message) => {
    if (!isValid) issues.push({ field, message });
    return isValid;
  };
  const { schemaVersion, id, version, title, entryMenu, singleton, layout, fileBindings, skills } = fieldsOf(value);

  check(schemaVersion === 1, 'schemaVersion', `不支持的 schemaVersion：${asText(schemaVersion)}（宿主识别 1）`);
  // The reserved ids are compared only once the pattern fits, so a bad id yields one issue. `Git`
  // fails the pattern, while `terminal` passes it and fails as reserved.
  if (check(matches(id, /^[a-z][a-z0-9-]*$/), 'id', `非法 id：${json(id)}（须 kebab-case）`)) {
    check(!RESERVED_IDS.includes(asText(id)), 'id', `id ${asText(id)} 为宿主保留字`);
  }
  check(matches(version, /^\d+\.\d+\.\d+(?:[-+][0-9A-Za-z.-]+)?$/), 'version', `非法 semver：${json(version)}`);
  check(isFilled(title), 'title', 'title 必填');
  check(typeof entryMenu === 'boolean', 'entryMenu', 'entryMenu 必填布尔');
  check(typeof singleton === 'boolean', 'singleton', 'singleton 必填布尔');
  check(layout === undefined || LAYOUTS.includes(layout as DockLayout), 'layout', `非法 layout：${asText(layout)}`);
  checkList(check, 'fileBindings', fileBindings, checkBinding);
  checkList(check, 'skills', skills, checkSkill);

  // On success this is the object that was passed in, not a copy, so fields that aren't checked
  // here stay on it.
  return issues.length > 0 ? { ok: false, issues } : { ok: true, declaration: value as DockPluginDeclaration };
}

/**
 * An absent list is valid. Another value that isn't an array gives one issue, and its entries are
 * skipped. Entries are reported by position, as in `fileBindings[0].extensions`.
 */
function checkList(check: Check, name: string, list: unknown, checkEntry: typeof checkSkill): void {
  check(list === undefined || Array.isArray(list), name, `${name} 须为数组`);
  if (Array.isArray(list)) list.forEach((entry, index) => checkEntry(check, `${name}[${index}]`, fieldsOf(entry)));
}

function checkBinding(check: Check, at: string, { extensions, priority }: Record<string, unknown>): void {
  const list: unknown[] = Array.isArray(extensions) ? extensions : [];
  if (!check(list.length > 0, `${at}.extensions`, 'extensions 须为非空数组')) return;
  for (const extension of list) {
    check(matches(extension, /^\.[a-z0-9]+$/), `${at}.extensions`, `非法后缀：${json(extension)}（须小写点后缀）`);
  }
  check(priority === undefined || typeof priority === 'number', `${at}.priority`, 'priority 须为数字');
}

function checkSkill(check: Check, at: string, { dir, slug }: Record<string, unknown>): void {
  if (check(isFilled(dir), `${at}.dir`, 'dir 必填')) {
    // Refuses two dots in a row anywhere, and a leading slash or backslash with or without a drive
    // letter. `skills/pdf` passes, but `../pdf`, `/pdf` and `C:\pdf` don't.
    check(!matches(dir, /\.\.|^(?:[a-z]:)?[\\/]/i), `${at}.dir`, `dir 禁止目录逃逸：${asText(dir)}`);
  }
  check(isFilled(slug), `${at}.slug`, 'slug 必填');
}

export function formatDeclarationIssues(id: string, issues: readonly Issue[]): string {
  return `[${id || '?'}] ${issues.map(({ field, message }) => `${field}: ${message}`).join('；')}`;
}

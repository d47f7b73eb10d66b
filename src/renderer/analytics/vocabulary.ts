// The names that the analytics service knows pages and events by.

export const ORVASH_PAGE = {
  chat: 'chat',
  mySkills: 'my_skills',
  skills: 'skills',
  skillDetail: 'skill_detail',
  myExperts: 'my_experts',
  experts: 'experts',
  expertDetail: 'expert_detail',
  automation: 'automation',
  connectors: 'connectors',
  connectorDetail: 'connector_detail',
  filePreview: 'file_preview',
} as const;

/**
 * Made of the values, not the keys: `'my_skills'` is a `PageId`, `'mySkills'` is not.
 */
export type PageId = (typeof ORVASH_PAGE)[keyof typeof ORVASH_PAGE];

/**
 * The `Record` type makes the compiler reject a new page that has no title here.
 */
const PAGE_TITLES: Record<PageId, string> = {
  chat: '对话',
  my_skills: '我的技能',
  skills: '技能',
  skill_detail: '技能详情',
  my_experts: '我的专家',
  experts: '专家',
  expert_detail: '专家详情',
  automation: '定时任务',
  connectors: '连接器',
  connector_detail: '连接器详情',
  file_preview: '文件预览',
};

/**
 * Accepts `unknown` because the id is read back from an event's custom data. `Object.hasOwn` keeps
 * inherited names out: `'toString'` gives undefined, not a function.
 */
export function pageTitleOfId(page: unknown): string | undefined {
  return typeof page === 'string' && Object.hasOwn(PAGE_TITLES, page) ? PAGE_TITLES[page as PageId] : undefined;
}

export const ORVASH_EN = {
  enter: 'page_enter',
  quit: 'page_quit',
  click: 'click',
  commonCall: 'common_call',
  exeTime: 'exe_time',
  expose: 'expose',
} as const;

/**
 * The keys, which callers pass to `Track`: `commonCall` is the kind, `common_call` the name in the
 * table.
 */
export type EventKind = keyof typeof ORVASH_EN;

export const ORVASH_EL: Record<EventKind, string> = {
  enter: '进入页面',
  quit: '离开页面',
  click: '点击',
  commonCall: '资源调用',
  exeTime: '任务耗时',
  expose: '曝光',
};

/**
 * Not unique to a kind: `enter` and `quit` share `page`, so this value alone doesn't tell them
 * apart.
 */
export const ORVASH_TP: Record<EventKind, string> = {
  enter: 'page',
  quit: 'page',
  click: 'click',
  commonCall: 'call',
  exeTime: 'exe_time',
  expose: 'expose',
};

/** Reported instead of the page's real URL, which contains conversation ids. */
export const ORVASH_PAGE_URL = 'app://pelvodevu';

export const ORVASH_CRON_SCOPE_TAB = { 'my-pc': '我的电脑', 'cloud-pc': '云电脑' } as const;

/** Sends one event. `fields` become its custom data. */
export type Track = (kind: EventKind, page: PageId, fields: object) => void;

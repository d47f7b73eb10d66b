import { Clock, UserRound, Zap, Cloud } from 'lucide-react';
import type { ComponentType } from 'react';
import type { PageLink } from '../sidebar/page-links.tsx';
import { lazyComponent } from '../ui/lazy-component.ts';

interface PageDefinition {
  /** Route pattern. It must have no parameters if the page has a sidebar entry. */
  path: string;
  load(): Promise<ComponentType>;
  sidebar?: Omit<PageLink, 'path'>;
  /** Loads the code when the window is idle after sign-in, instead of on the first visit. */
  preload?: boolean;
}

/** The lazily loaded pages inside the frame, in sidebar order. The home page is in the initial bundle. */
const DEFINITIONS: PageDefinition[] = [
  { path: '/chat/:id', load: async () => (await import('../chat/chat-page.tsx')).ChatPage, preload: true },
  {
    path: '/automation',
    load: async () => (await import('../scheduled/automation-page.tsx')).AutomationPage,
    sidebar: { label: '定时任务', icon: Clock },
  },
  {
    path: '/skills',
    load: async () => (await import('../market/skills-page.tsx')).SkillsPage,
    sidebar: { label: '技能', icon: Zap },
  },
  {
    path: '/skills/installed',
    load: async () => (await import('../market/installed-skills-page.tsx')).InstalledSkillsPage,
  },
  { path: '/connectors', load: async () => (await import('../connectors/connectors-page.tsx')).ConnectorsPage },
  {
    path: '/connectors/connected',
    load: async () => (await import('../connectors/connected-page.tsx')).ConnectedConnectorsPage,
  },
  {
    path: '/experts',
    load: async () => (await import('../experts/experts-page.tsx')).ExpertsPage,
    sidebar: { label: '专家', icon: UserRound },
  },
  {
    path: '/experts/installed',
    load: async () => (await import('../experts/installed-experts-page.tsx')).InstalledExpertsPage,
  },
  { path: '/experts/:id', load: async () => (await import('../experts/experts-page.tsx')).ExpertDetailRoute },
  {
    path: '/files',
    load: async () => (await import('../files/my-files-page.tsx')).MyFilesPage,
    sidebar: { label: '我的文件', icon: Cloud },
  },
];

export const PAGES = DEFINITIONS.map((definition) => ({ ...definition, Page: lazyComponent(definition.load) }));

export const PAGE_LINKS: PageLink[] = PAGES.flatMap(({ path, sidebar }) => (sidebar ? [{ path, ...sidebar }] : []));

/** Opens as a dialog over the current page, so it has no route. */
export const SettingsPage = lazyComponent(async () => (await import('../settings/settings-page.tsx')).SettingsPage);

export function preloadPages(): void {
  requestIdleCallback(() => {
    for (const { preload, Page } of PAGES) if (preload) void Page.load();
    void SettingsPage.load();
  });
}

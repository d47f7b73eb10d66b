/*
 * Renders the dock's row of tabs with their close buttons, the context menu and the question about
 * unsaved changes. The close button, middle click, Delete key, close shortcut and menu share
 * `requestClose`, which either closes at once or leaves a closure for the dialog to run. The tabs
 * themselves live in the dock's store, and this component keeps just the open menu, the pending
 * question and where the focus has to go. After the active tab changes, a layout effect moves the
 * focus if needed and scrolls the tab into view.
 */
import { Plus, X } from 'lucide-react';
import { type KeyboardEvent, useEffectEvent, useId, useLayoutEffect, useRef, useState } from 'react';
import { visibleText } from '#shared/lib/visible-text';
import { menuPoint } from '../../artifacts/file-menu.tsx';
import { FileTypeIcon } from '../../artifacts/file-type-icon.tsx';
import { useUnsavedTabs } from '../../store/unsaved-tabs.ts';
import { FileName } from '../../ui/file-name.tsx';
import { IconButton } from '../../ui/icon-button.tsx';
import { MenuItem, type Point, PointMenu } from '../../ui/menu.tsx';
import { useDockStore } from '../index.ts';
import { DOCK_FILES_PLUGIN_ID, DOCK_TERMINAL_ID } from '../plugins/registry.ts';
import { type DockConversationState, shownTitles } from '../tabs.ts';
import { DockTabIcon } from './icons.tsx';
import { UnsavedDialog } from './unsaved-dialog.tsx';
import { useCloseKey } from './use-close-key.ts';
import styles from './workspace-dock.module.css';

/** Each action closes the tabs at the positions that it accepts; `own` is the position of the menu's tab. */
const MENU_ACTIONS: [label: string, closes: (index: number, own: number) => boolean][] = [
  ['关闭', (index, own) => index === own],
  ['关闭其他标签页', (index, own) => index !== own],
  ['关闭右侧标签页', (index, own) => index > own],
  ['关闭左侧标签页', (index, own) => index < own],
];
/**
 * Other keys give undefined here, so the key handler ignores them.
 */
const KEY_STEPS: Record<string, number> = { ArrowLeft: -1, ArrowRight: 1 };

interface TabStripProps {
  dockKey: string;
  dock: DockConversationState;
  isOpen: boolean;
}

export function TabStrip({ dockKey, dock: { tabs, activeId }, isOpen }: TabStripProps) {
  const { setActive, closeTabs, openNewTab } = useDockStore.getState();
  // Keeps the closure along with the ids, so that going on closes what was asked about, with the
  // focus state from before the dialog.
  const [asking, setAsking] = useState<{ tabIds: string[]; close(): void }>();
  // Refers to the tab by id, since positions shift. If the tab goes away, `menuIndex` becomes -1
  // and the menu isn't rendered.
  const [menu, setMenu] = useState<{ at: Point; tabId: string }>();
  const list = useRef<HTMLDivElement>(null);
  const newTabButton = useRef<HTMLButtonElement>(null);
  /** A closed tab takes the focus with it, which then goes to the next one. */
  const closedWithFocus = useRef(false);
  /** Read during rendering, since what is opened from the new tab's page replaces it. */
  const isOnNewTabPage = !!document.activeElement?.closest('[data-testid="dock-new-tab"]');
  const idPrefix = useId();
  const activeTitle = tabs.find(({ id }) => id === activeId)?.title;
  const menuIndex = tabs.findIndex(({ id }) => id === menu?.tabId);

  // An effect event sees the values of the latest render, so `isOnNewTabPage` needn't be a
  // dependency that would run the layout effect again.
  const keepFocus = useEffectEvent((tab: HTMLElement | null) => {
    // A link in a pane may have opened the tab that now covers it.
    const isCovered = !!document.activeElement?.closest('[role="tabpanel"][inert]');
    // With no selected tab left, the focus goes to the button for a new tab.
    if (closedWithFocus.current) (tab ?? newTabButton.current!).focus();
    else if (isOnNewTabPage || isCovered || list.current!.contains(document.activeElement)) tab?.focus();
    // Reset after each run, so that one close moves the focus once.
    closedWithFocus.current = false;
  });

  // Runs before the browser paints. The observer also reports once when it starts, which does the
  // first scroll. It scrolls the tab's parent, so that the close button comes into view too.
  useLayoutEffect(() => {
    const strip = list.current!;
    const tab = strip.querySelector<HTMLElement>('[aria-selected="true"]');
    keepFocus(tab);
    // Also when the dock gets narrower, or a longer title makes the tab wider.
    const sizes = new ResizeObserver(() => tab?.parentElement!.scrollIntoView({ block: 'nearest', inline: 'nearest' }));
    sizes.observe(strip);
    return () => sizes.disconnect();
  }, [activeId, activeTitle]);

  const isFocusInDock = () =>
    !!list.current!.closest('[data-testid="workspace-dock"]')?.contains(document.activeElement);

  // Closes the tabs, after a question if one of them has unsaved changes. `activateId` names the
  // tab to prefer if the active one is closed.
  function requestClose(tabIds: string[], activateId?: string): void {
    // The question below takes the focus.
    const isFocusLost = tabIds.includes(activeId ?? '') && isFocusInDock();
    const close = () => {
      setAsking(undefined);
      // Set before the store changes, because the layout effect that follows the change reads it.
      closedWithFocus.current = isFocusLost;
      closeTabs(dockKey, tabIds, activateId);
    };
    // One unsaved tab is enough to hold back the whole group, and cancelling closes none of it.
    if (tabIds.some((id) => id in useUnsavedTabs.getState())) setAsking({ tabIds, close });
    else close();
  }

  // Undefined while the dock is closed, so that the close key gets no handler then.
  const shown = isOpen ? tabs.find(({ id }) => id === activeId) : undefined;
  useCloseKey(
    shown &&
      (() => {
        // In a message, the user may expect the key to do what it does in the shell.
        if (shown.pluginId !== DOCK_TERMINAL_ID || isFocusInDock()) requestClose([shown.id]);
      }),
  );

  // Arrow keys wrap around. With three tabs, left from the first gives -1, which `at` reads as the
  // last, and right from the last gives 3 % 3, the first.
  function onKeyDown({ key }: KeyboardEvent, index: number): void {
    if (key === 'Delete') requestClose([tabs[index]!.id]);
    else if (KEY_STEPS[key]) setActive(dockKey, tabs.at((index + KEY_STEPS[key]) % tabs.length)!.id);
  }

  const titles = shownTitles(tabs);
  // The cleaned titles are for display only; the tabs in the store keep theirs.
  const shownTabs = tabs.map((tab, index) => ({ ...tab, title: visibleText(titles[index]!) }));
  return (
    <>
      <div ref={list} className={styles.tabs} onWheel={(event) => event.currentTarget.scrollBy(event.deltaY, 0)}>
        {/* A tab list may contain only tabs, so it refers to them and leaves their close buttons outside. */}
        <div
          className="visually-hidden"
          role="tablist"
          aria-label="标签页"
          aria-owns={tabs.map((_, index) => `${idPrefix}-${index}`).join(' ')}
        />
        {shownTabs.map(({ id, pluginId, payload, title, iconUrl }, index) => (
          <div
            key={id}
            className={styles.tab}
            role="presentation"
            onAuxClick={(event) => event.button === 1 && requestClose([id])}
            onContextMenu={(event) => setMenu({ at: menuPoint(event), tabId: id })}
          >
            <button
              type="button"
              id={`${idPrefix}-${index}`}
              role="tab"
              title={title}
              aria-selected={id === activeId}
              tabIndex={id === activeId ? 0 : -1}
              onClick={() => setActive(dockKey, id)}
              onKeyDown={(event) => onKeyDown(event, index)}
            >
              {pluginId === DOCK_FILES_PLUGIN_ID ? (
                <FileTypeIcon name={title} />
              ) : (
                <DockTabIcon pluginId={pluginId} iconUrl={iconUrl} />
              )}
              {payload.path ? <FileName name={title} /> : <span>{title}</span>}
            </button>
            <button
              type="button"
              className={styles.close}
              aria-label={`关闭 ${title}`}
              data-series="close-tab"
              tabIndex={id === activeId ? 0 : -1}
              onClick={() => requestClose([id])}
            >
              <X />
            </button>
          </div>
        ))}
      </div>
      <IconButton ref={newTabButton} icon={Plus} label="新建标签页" onClick={() => openNewTab(dockKey)} data-once />
      {asking && (
        <UnsavedDialog tabIds={asking.tabIds} onProceed={asking.close} onCancel={() => setAsking(undefined)} />
      )}
      {menu && menuIndex >= 0 && (
        <PointMenu at={menu.at} onClose={() => setMenu(undefined)}>
          {MENU_ACTIONS.map(([label, closes]) => {
            // For the menu of the tab at position 1 of four, the others are 0, 2 and 3, those to
            // the right 2 and 3, and the one to the left 0. An action without tabs is disabled.
            const ids = tabs.filter((_, index) => closes(index, menuIndex)).map(({ id }) => id);
            // Passes the menu's tab as the one to activate, so it takes over if the active tab is
            // among those closed. If it is closed itself, `withoutTabs` falls back to a neighbour.
            const close = () => {
              setMenu(undefined);
              requestClose(ids, menu.tabId);
            };
            return (
              <MenuItem key={label} disabled={ids.length === 0} onSelect={close}>
                {label}
              </MenuItem>
            );
          })}
        </PointMenu>
      )}
    </>
  );
}

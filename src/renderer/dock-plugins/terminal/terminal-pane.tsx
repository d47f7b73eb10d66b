import '@xterm/xterm/css/xterm.css';
import { FitAddon } from '@xterm/addon-fit';
import { type ITheme, Terminal } from '@xterm/xterm';
import { useEffect, useEffectEvent, useRef } from 'react';
import { shortcutKey } from '#shared/lib/shortcut-key';
import { zarn } from '../../bridge/zarn.ts';
import type { DockPaneProps } from '../../dock/index.ts';
import { openInBrowser } from '../../store/open-in-browser.ts';
import { holdUnsavedTab } from '../../store/unsaved-tabs.ts';
import { copyTextToClipboard } from '../../ui/clipboard.ts';
import { FOCUS_KEY_HINT } from '../../ui/focus-key.ts';
import { pageZoom } from '../../ui/page-zoom.ts';
import { attachShell } from './shell-session.ts';
import styles from './terminal-pane.module.css';

const FONT_SIZE = 13;

Terminal.strings.promptLabel = `终端，${FOCUS_KEY_HINT}`;

const token = (name: string) => getComputedStyle(document.documentElement).getPropertyValue(name).trim();

function currentTheme(): ITheme {
  const [background, foreground] = [token('--bg-panel'), token('--ink')];
  return { background, foreground, cursor: foreground, cursorAccent: background, selectionBackground: '#7a9cff66' };
}

export function TerminalPane({ tabId, active, ctx: { workspaceId, conversationId } }: DockPaneProps) {
  const host = useRef<HTMLDivElement>(null);
  const terminal = useRef<Terminal>(undefined);
  const isNew = useRef(true);
  const owner = useEffectEvent(() => ({ workspaceId, conversationId }));

  useEffect(() => {
    const element = host.current!;
    const screen = new Terminal({
      fontFamily: token('--mono'),
      scrollback: 5000,
      minimumContrastRatio: 4.5,
      // A link's text need not be its address.
      linkHandler: {
        activate: (_event, address) => openInBrowser(address),
        hover: (_event, address) => void (element.title = address),
        leave: () => void (element.title = ''),
      },
    });
    const fit = new FitAddon();
    function applyPreferences(): void {
      screen.options = { theme: currentTheme(), fontSize: Math.round(FONT_SIZE * pageZoom()) };
      fit.fit();
    }
    terminal.current = screen;
    screen.loadAddon(fit);
    screen.open(element);
    applyPreferences();
    screen.attachCustomKeyEventHandler((event) => !handleClipboardKey(event, screen));
    // The window's copy menu reads this attribute.
    screen.onSelectionChange(() => (element.dataset.copyText = screen.getSelection()));

    const sizes = new ResizeObserver(() => fit.fit());
    sizes.observe(element);
    const preferences = new MutationObserver(applyPreferences);
    preferences.observe(document.documentElement, { attributes: true });
    const { isBusy, detach } = attachShell(screen, zarn.terminal, () => owner());
    const release = holdUnsavedTab(tabId, { name: '终端', isBusy });
    return () => {
      release();
      sizes.disconnect();
      preferences.disconnect();
      detach();
      screen.dispose();
    };
  }, [tabId]);

  useEffect(() => {
    // A task that opens with a terminal in front, or the agent, may show it while the user is writing a message, which
    // the shell would run.
    const isTypingElsewhere = document.activeElement?.matches('input, textarea, [contenteditable="true"]');
    // Keyboard users pass it on their way along the tabs, where the next key isn't meant for the shell.
    const isPassing = !isNew.current && document.activeElement?.matches('[role="tab"]:focus-visible');
    if (active && !isTypingElsewhere && !isPassing) terminal.current?.focus();
    isNew.current = false;
  }, [active]);

  return (
    <div className={styles.pane} data-testid="dock-terminal">
      <div ref={host} className={styles.screen} data-own-shortcuts />
    </div>
  );
}

/** Ctrl+V pastes, and Ctrl+C copies if there is a selection. Returns whether the key is kept from the shell. */
function handleClipboardKey(event: KeyboardEvent, screen: Terminal): boolean {
  if (event.type !== 'keydown' || !event.ctrlKey || event.altKey) return false;
  if (shortcutKey(event) === 'v') return true;
  if (shortcutKey(event) !== 'c' || !screen.hasSelection()) return false;
  event.preventDefault();
  copyTextToClipboard(screen.getSelection()).catch(() => undefined);
  screen.clearSelection();
  return true;
}

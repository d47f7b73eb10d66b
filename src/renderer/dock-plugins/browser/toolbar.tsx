/*
 * Draws the browser's toolbar and keeps what the user types in the address field apart from the
 * address of the page. The page's store supplies the current address and the state of the buttons,
 * and a local `address` holds the text of the field. While `isTyping` is set, that text wins;
 * otherwise it follows the store. Submitting checks the text with `readAddress` and passes the
 * result to the page.
 */
import { ArrowLeft, ArrowRight, Bot, RotateCw, Search } from 'lucide-react';
import { type FocusEvent, type FormEvent, useLayoutEffect, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { IconButton } from '../../ui/icon-button.tsx';
import { readAddress, readableUrl } from './page-state.ts';
import type { TabPage } from './tab-pages.ts';
import type { WebElementPicker } from './use-web-element-picker.ts';
import styles from './browser-pane.module.css';

interface ToolbarProps {
  page: TabPage;
  /**
   * Without it, the button for picking an element is left out.
   */
  picker?: WebElementPicker;
  /** Undefined clears the message. */
  onError(text: string | undefined): void;
  /** The user has entered an address. */
  onOpen(): void;
}

export function BrowserToolbar({ page, picker, onError, onOpen }: ToolbarProps) {
  const { link, url, status, canGoBack, canGoForward, controlledByAgent } = useStore(page.store);
  // What the field shows when nobody is typing. It is made anew at each render, so Escape and
  // reload return to the latest address.
  const unedited = { url, text: readableUrl(url), isTyping: false };
  const [address, setAddress] = useState(unedited);
  // A page may change its address at any time, which must not replace what the user is typing.
  if (address.url !== url && !address.isTyping) setAddress(unedited);
  const field = useRef<HTMLInputElement>(null);
  // A new address takes away the selection, and what the user types next would be added to it.
  useLayoutEffect(() => {
    if (!address.isTyping && document.activeElement === field.current) field.current!.select();
  }, [address]);

  function reload(): void {
    // Drops a half-typed address, as the reload is of the page shown and not of that text.
    setAddress(unedited);
    page.go(0);
  }

  // React's blur event also bubbles up from the field and the button, so `currentTarget` is the
  // form. When the window loses focus, `relatedTarget` is null, but `document.activeElement` is
  // still the field, so typing goes on.
  function endTyping({ currentTarget, relatedTarget }: FocusEvent): void {
    // The button that opens the address needs it, and so does a user who is back from another window.
    if (currentTarget.contains(relatedTarget ?? document.activeElement)) return;
    // The text stays as typed while the page's address is the one it was typed over. If the
    // address has changed since, the next render replaces the text.
    setAddress((last) => ({ ...last, isTyping: false }));
  }

  function submit(event: FormEvent): void {
    event.preventDefault();
    // Text that can't be read as an address stays in the field, so that the user can correct it.
    const target = readAddress(address.text);
    onError(target ? undefined : '请输入有效的网址或本地 html 路径');
    if (!target) return;
    // Ends the typing, so that the field follows later redirects. `navigate` puts the same address
    // in the store, so the next render finds both equal and resets nothing.
    setAddress({ url: target, text: readableUrl(target), isTyping: false });
    page.navigate(target);
    onOpen();
  }

  return (
    <div className={styles.toolbar} aria-busy={status === 'loading'}>
      <IconButton icon={ArrowLeft} label="后退" disabled={!canGoBack} onClick={() => page.go(-1)} />
      <IconButton icon={ArrowRight} label="前进" disabled={!canGoForward} onClick={() => page.go(1)} />
      <IconButton icon={RotateCw} label="刷新" disabled={!url} onClick={reload} />
      <form className={styles.address} onSubmit={submit} onBlur={endTyping}>
        <IconButton icon={Search} label="打开网址" type="submit" />
        <input
          ref={field}
          aria-label="网址"
          placeholder="输入网址或本地 html 路径"
          spellCheck={false}
          autoComplete="off"
          autoFocus={!url}
          value={address.text}
          onChange={({ target }) => setAddress({ url, text: target.value, isTyping: true })}
          onKeyDown={({ key }) => key === 'Escape' && setAddress(unedited)}
          onFocus={({ target }) => target.select()}
        />
      </form>
      {controlledByAgent && (
        <p className={styles.agent} role="status" title="助手正在操作这个页面">
          <Bot aria-hidden />
          <span>助手正在操作这个页面</span>
        </p>
      )}
      {picker && (
        <IconButton
          icon={IconPick}
          label="选取网页元素"
          title={picker.picking ? '取消选取（Esc）' : '选取网页元素到对话'}
          aria-pressed={picker.picking}
          disabled={!link}
          onClick={picker.start}
        />
      )}
    </div>
  );
}

/**
 * Takes its colour from the surrounding text through `currentColor`, so it follows the state of
 * the button.
 */
function IconPick() {
  return (
    <svg width={15} height={15} viewBox="0 0 24 24" fill="none" stroke="currentColor" strokeWidth={2} aria-hidden>
      <circle cx={12} cy={12} r={3} />
      <path d="M12 2v4M12 18v4M2 12h4M18 12h4" strokeLinecap="round" />
    </svg>
  );
}

/** Counts what the open conversation has rendered, for the timing log. */
export function measureChatDom(): Record<string, number> {
  const list = document.querySelector('[data-testid="chat-list"]');
  if (!list) return {};
  const count = (selector: string) => list.querySelectorAll(selector).length;
  return {
    dom: count('*'),
    turns: count('[data-testid^="chat-turn-"]'),
    md: count('.zarn-chat-markdown'),
    code: count('.zarn-code-viewer'),
    img: count('img'),
  };
}

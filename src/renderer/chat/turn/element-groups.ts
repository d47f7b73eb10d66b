import type { BlockOf, ChatBlock } from '#shared/chat/chat';
import { isDockElement } from '#shared/chat/elements';
import { webElementTooltip } from '../../composer/web-element-labels.ts';

type ElementBlock = BlockOf<'web_element'>;
type UserBubbleItem = { kind: 'web-elements'; blocks: ElementBlock[] } | { kind: 'block'; block: ChatBlock };

/** Groups adjacent picked elements. Web and workbench elements form separate groups. */
export function groupConsecutiveWebElements(blocks: readonly ChatBlock[]): UserBubbleItem[] {
  const items: UserBubbleItem[] = [];
  for (const block of blocks) {
    const last = items.at(-1);
    if (block.type !== 'web_element') items.push({ kind: 'block', block });
    else if (last?.kind === 'web-elements' && isDock(last.blocks[0]!) === isDock(block)) last.blocks.push(block);
    else items.push({ kind: 'web-elements', blocks: [block] });
  }
  return items;
}

function isDock({ webElement }: ElementBlock): boolean {
  return isDockElement(webElement);
}

export function elementGroupChip(blocks: readonly ElementBlock[]) {
  return {
    count: blocks.length,
    label: groupLabel(blocks),
    title: blocks.map(({ webElement }) => `· ${webElementTooltip(webElement)}`).join('\n'),
    testId: blocks.every(isDock) ? 'dock-element-block-group' : 'web-element-block-group',
  };
}

function groupLabel(blocks: readonly ElementBlock[]): string {
  if (blocks.every(({ webElement }) => isDockElement(webElement) && webElement.comment?.trim())) return '评论';
  if (blocks.every(isDock)) return '工作台元素';
  return blocks.some(isDock) ? '元素' : '网页元素';
}

/*
 * Turns a picked element into text, either a tooltip of several lines or a label of one line. Both
 * functions branch on isDockElement, since the two kinds of payload carry their names in different
 * fields, and take the first name that isn't empty.
 */
import { type ElementPayload, isDockElement } from '#shared/chat/elements';

/**
 * Variation selectors and the zero-width joiner are matched too, since they would stay behind as
 * invisible characters once the emoji around them is gone.
 */
const SYMBOLS = /[\u{1F000}-\u{1FAFF}\u2600-\u27BF\u2B00-\u2BFF\u2900-\u297F\uE000-\uF8FF]|[\uFE00-\uFE0F]|\u200D/gu;

export function webElementTooltip(element: ElementPayload): string {
  const lines = isDockElement(element)
    ? [
        `元素：${element.label || element.ref}`,
        `类型：${element.surfaceKind}`,
        `引用：${element.ref}`,
        element.source && `来源：${element.source}`,
        element.comment?.trim() && `评论：${element.comment.trim()}`,
        Object.entries(element.fields ?? {})
          .map(([key, value]) => `${key}=${value}`)
          .join(' · '),
      ]
    : [
        `元素：${element.accessibleName || element.text || element.selector}`,
        `标签：${element.tagName}${element.role ? ` · role=${element.role}` : ''}`,
        element.selector && `选择器：${element.selector}`,
        element.frameUrl && `所在框架：${element.frameUrl}`,
        `来源：${element.pageTitle || element.pageUrl}`,
      ];
  // Absent optional fields leave undefined or an empty string in the list, which would otherwise
  // show as blank lines.
  return lines.filter(Boolean).join('\n');
}

export function webElementRowLabel(element: ElementPayload): string {
  const label = isDockElement(element)
    ? element.label || element.ref
    : (element.accessibleName || element.text || element.selector || element.tagName).replace(SYMBOLS, '');
  // Page text may hold line breaks and indents: " Save\n  as " becomes "Save as".
  return label.replace(/\s+/g, ' ').trim();
}

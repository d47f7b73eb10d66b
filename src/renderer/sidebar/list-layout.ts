import type { Conversation } from '#shared/chat/chat';
import type { SidebarGroup } from '../store/sidebar-groups.ts';

/** The number of tasks shown until the user expands the list. */
export const TASK_LIST_PREVIEW_LIMIT = 10;

/** These heights include the gaps, and must match the style sheets. */
export const ROW_HEIGHT = 36;
const HEADER_HEIGHT = 38;

export type GroupView = 'collapsed' | 'preview' | 'expanded';

export interface GroupLayout {
  group: SidebarGroup;
  view: GroupView;
  /** The tasks that the view lists, on screen or not. */
  tasks: Conversation[];
  hasToggle: boolean;
  top: number;
  bottom: number;
}

/** A vertical range of the list, in pixels. */
export interface Span {
  top: number;
  bottom: number;
}

/** A group whose order is held. */
interface HeldGroup extends SidebarGroup {
  /** The tasks in their present order. */
  latest?: Conversation[];
}

/** Returns the groups and their tasks in the order of `held`, and new ones behind them. */
export function inOrderOf(held: SidebarGroup[], groups: SidebarGroup[]): HeldGroup[] {
  const ids = held.flatMap(({ key, items }) => [key, ...items.map(({ id }) => id)]);
  const places = new Map(ids.map((id, index) => [id, index]));
  const place = (id: string) => places.get(id) ?? ids.length;
  return groups
    .map((group) => ({
      ...group,
      items: group.items.toSorted((a, b) => place(a.id) - place(b.id)),
      latest: group.items,
    }))
    .sort((a, b) => place(a.key) - place(b.key));
}

/**
 * Adds the tasks that belong to the preview since its order is held, because one of them may wait for the user, and the
 * older ones that the user has opened.
 */
function previewOf({ items, latest = items }: HeldGroup, openedIds: ReadonlySet<string>): Conversation[] {
  const first = items.slice(0, TASK_LIST_PREVIEW_LIMIT);
  const others = [...latest.slice(0, TASK_LIST_PREVIEW_LIMIT), ...items.filter(({ id }) => openedIds.has(id))];
  return [...new Set([...first, ...others])];
}

export function layOutGroups(
  groups: HeldGroup[],
  views: Record<string, GroupView>,
  openedIds: ReadonlySet<string> = new Set(),
): GroupLayout[] {
  let bottom = 0;
  return groups.map((group) => {
    const view = views[group.key] ?? 'preview';
    const tasks = { collapsed: [], preview: previewOf(group, openedIds), expanded: group.items }[view];
    const hasToggle =
      view !== 'collapsed' && group.items.length > (view === 'preview' ? tasks.length : TASK_LIST_PREVIEW_LIMIT);
    const top = bottom;
    bottom += HEADER_HEIGHT + (tasks.length + Number(hasToggle)) * ROW_HEIGHT;
    return { group, view, tasks, hasToggle, top, bottom };
  });
}

/** Returns undefined if the task is in a collapsed part of the list. */
export function spanOfTask(layouts: GroupLayout[], taskId: string): Span | undefined {
  for (const layout of layouts) {
    const index = layout.tasks.findIndex(({ id }) => id === taskId);
    if (index < 0) continue;
    const top = layout.top + HEADER_HEIGHT + index * ROW_HEIGHT;
    return { top, bottom: top + ROW_HEIGHT };
  }
  return undefined;
}

/** Whether the user has to unfold or scroll the list to see the row of the task, or more than half of it. */
export function isOutOfSight(layouts: GroupLayout[], taskId: string, visible: Span): boolean {
  const row = spanOfTask(layouts, taskId);
  if (!row) return true;
  const middle = (row.top + row.bottom) / 2;
  return middle < visible.top || middle > visible.bottom;
}

/** How far the row or header at this height has moved. Without the row, its group counts. */
export function movementAt(height: number, before: GroupLayout[], after: GroupLayout[]): number {
  const old = before.find(({ bottom }) => height < bottom);
  const moved = after.find(({ group }) => group.key === old?.group.key);
  if (!old || !moved) return 0;
  const task = old.tasks[Math.floor((height - old.top - HEADER_HEIGHT) / ROW_HEIGHT)];
  const [from, to] = [before, after].map((layouts) => task && spanOfTask(layouts, task.id));
  return from && to ? to.top - from.top : moved.top - old.top;
}

/** The indexes of the group's tasks that lie in the span. `end` is exclusive. */
export function rowsInSpan({ top, tasks }: GroupLayout, span: Span): { start: number; end: number } {
  const indexAt = (y: number) => Math.min(tasks.length, Math.max(0, (y - top - HEADER_HEIGHT) / ROW_HEIGHT));
  return { start: Math.floor(indexAt(span.top)), end: Math.ceil(indexAt(span.bottom)) };
}

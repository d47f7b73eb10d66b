import { fieldsOf, firstText, numberOf } from '#shared/lib/fields';

export interface ActionTarget {
  ref?: string;
  x?: number;
  y?: number;
}

export type BrowserTabAction =
  | ({ action: 'click'; doubleClick?: true } & ActionTarget)
  | ({ action: 'hover' } & ActionTarget)
  | ({ action: 'type'; text: string; append?: true } & ActionTarget)
  | { action: 'press'; key: string }
  | { action: 'scroll'; ref?: string; deltaX?: number; deltaY?: number }
  | { action: 'select'; ref: string; value: string }
  | { action: 'check'; ref: string; checked: boolean };

const TARGET = 'ref（来自 snapshot），或 x 和 y';
const NEEDS: Record<BrowserTabAction['action'], string> = {
  click: TARGET,
  hover: TARGET,
  type: `text（不能为空），以及 ${TARGET}`,
  press: 'key',
  scroll: 'deltaY 或 deltaX',
  select: 'ref 和 value',
  check: 'ref 和 checked（true 或 false）',
};

/** Says what an invalid action lacks. */
export function describeInvalidAction(input: unknown): string {
  const { action } = fieldsOf(input);
  const needed = Object.entries(NEEDS).find(([name]) => name === action)?.[1];
  const advice = needed ? `${String(action)} 需要 ${needed}` : `可用的 action：${Object.keys(NEEDS).join('、')}`;
  return `action 非法（缺少 ref/x/y 或未知 action）：${advice}`;
}

/** Returns a new record with only the action's own fields, or undefined if it is invalid. */
export function parseBrowserTabAction(input: unknown): BrowserTabAction | undefined {
  const fields = fieldsOf(input);
  const { action, value, checked } = fields;
  const [ref, text, key] = [fields.ref, fields.text, fields.key].map((each) => firstText(each));
  const [x, y, deltaX, deltaY] = [fields.x, fields.y, fields.deltaX, fields.deltaY].map(numberOf);
  const point = x !== undefined && y !== undefined ? { x, y } : undefined;
  const target = ref ? { ref, ...point } : point;
  switch (action) {
    case 'click':
      return target && { action, ...target, ...(fields.doubleClick === true && { doubleClick: true }) };
    case 'hover':
      return target && { action, ...target };
    case 'type':
      return target && text ? { action, ...target, text, ...(fields.append === true && { append: true }) } : undefined;
    case 'press':
      return key ? { action, key } : undefined;
    case 'scroll':
      return (ref ?? deltaX ?? deltaY) === undefined ? undefined : { action, ref, deltaX, deltaY };
    case 'select':
      return ref && typeof value === 'string' ? { action, ref, value } : undefined;
    case 'check':
      return ref && typeof checked === 'boolean' ? { action, ref, checked } : undefined;
    default:
      return undefined;
  }
}

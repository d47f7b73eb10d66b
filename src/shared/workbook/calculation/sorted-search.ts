import {
  ArrayValueObject,
  type BaseValueObject,
  ErrorType,
  ErrorValueObject,
  type IFunctionService,
  NumberValueObject,
} from '@univerjs/engine-formula';
import { type Calculate, isSingle, wrapFunctions } from './repair-functions.ts';

const { compare: comparePinyin } = new Intl.Collator('zh-CN');
const isChinese = (character = '') => /\p{Script=Han}/u.test(character);

/** As in Chinese Excel, other letters come before Chinese characters, and "々" after all. */
function compareTexts(text: string, other: string): number {
  let index = 0;
  while (index < text.length && text[index] === other[index]) index += 1;
  const [character, otherCharacter] = [text[index], other[index]];
  const rankOf = (each?: string) => Number(isChinese(each)) + Number(each === '々');
  return rankOf(character) - rankOf(otherCharacter) || comparePinyin(text, other);
}

function compareItems(item: BaseValueObject, searched: BaseValueObject): number {
  const [value, wanted] = [item.getValue(), searched.getValue()];
  return searched.isString()
    ? compareTexts(String(value).toLowerCase(), String(wanted).toLowerCase())
    : Number(value) - Number(wanted);
}

// The prototypes are changed only once, since each change makes the next calculations slow.
const lists = ArrayValueObject.prototype;
const search = lists.binarySearch;
/**
 * `LOOKUP(9^9,IF(A1:A9="x",B1:B9))` finds the last number, and `LOOKUP("座",A:A)` the last text. The grid would take FALSE
 * for a number, and "A1" or "西" for more than "座".
 */
lists.binarySearch = function findLastUpTo(searched, order = 0, type = 1) {
  if (order !== 0 || type !== 1 || searched.isError()) return search.call(this, searched, order, type);
  const { stringArray, stringPosition, numberArray, numberPosition } = this.flattenPosition();
  const [items, positions] = searched.isString() ? [stringArray, stringPosition] : [numberArray, numberPosition];
  const isOtherType = (index: number) => items[index]!.isBoolean() !== searched.isBoolean();
  let [first, last] = [0, items.length - 1];
  let found: number | undefined;
  while (first <= last) {
    const middle = Math.floor((first + last) / 2);
    let index = middle;
    while (index >= first && isOtherType(index)) index -= 1;
    const difference = index < first ? -1 : compareItems(items[index]!, searched);
    if (difference === 0) {
      // Of several equal items, the last one counts.
      while (index < last && (isOtherType(index + 1) || compareItems(items[index + 1]!, searched) === 0)) index += 1;
      while (isOtherType(index)) index -= 1;
      return positions[index];
    }
    if (difference > 0) {
      last = index - 1;
    } else {
      if (index >= first) found = positions[index];
      first = middle + 1;
    }
  }
  return found;
};

/** `MATCH(9^9,A:A)` finds the last number, as LOOKUP does. The grid would find the greatest one. */
const withLastPosition =
  (calculate: Calculate): Calculate =>
  (searched, list, type) => {
    const order = type && isSingle(type) ? type.getFirstCell() : type;
    const isSorted = !order || (!order.isArray() && Number(order.getValue()) > 0);
    const line = list as ArrayValueObject;
    const isLine = list!.isArray() && Math.min(line.getRowCount(), line.getColumnCount()) === 1;
    if (!isSorted || !isLine) return calculate(...[searched!, list!, type!].slice(0, type ? 3 : 2));
    const find = (item: BaseValueObject) => {
      if (item.isError()) return item;
      const position = line.binarySearch(item.isNull() ? NumberValueObject.create(0) : item);
      return position === undefined ? ErrorValueObject.create(ErrorType.NA) : NumberValueObject.create(position + 1);
    };
    return searched!.isArray() ? (searched as ArrayValueObject).map(find) : find(searched!);
  };

/** Lets MATCH find in a sorted list what LOOKUP finds. */
export const matchAsLookup = (functions: IFunctionService) => wrapFunctions(functions, 'MATCH', withLastPosition);

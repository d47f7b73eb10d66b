/**
 * A cron expression with minute resolution. It has five fields (minute, hour, day of month, month, day of week), six
 * with leading seconds, or seven with a trailing year.
 */
export interface ParsedCronExpr {
  minute: ReadonlySet<number>;
  hour: ReadonlySet<number>;
  day: ReadonlySet<number>;
  month: ReadonlySet<number>;
  dow: ReadonlySet<number>;
  /** Undefined matches any year. */
  year?: ReadonlySet<number>;
  dayText: string;
  dowText: string;
}

export const MINUTE_MS = 60_000;
export const HOUR_MS = 60 * MINUTE_MS;
const DAY_MINUTES = 24 * 60;
export const DAY_MS = DAY_MINUTES * MINUTE_MS;
/** Long enough to reach the next 29 February. */
const NEXT_RUN_HORIZON_DAYS = 4 * 366;
const FORMATTER_CACHE_LIMIT = 64;
const EXPR_CACHE_LIMIT = 512;

const WEEKDAYS = ['Sun', 'Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat'];
const MONTHS = ['', 'Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec'];

const formatters = new Map<string, Intl.DateTimeFormat>();
const expressions = new Map<string, ParsedCronExpr | undefined>();

let localZone = { name: '', readAt: -Infinity };

/** The zone can change while the app runs, but reading it is too slow to repeat for every task of a list. */
export function localTimeZone(): string {
  const now = performance.now();
  if (now - localZone.readAt > 1000)
    localZone = { name: Intl.DateTimeFormat().resolvedOptions().timeZone, readAt: now };
  return localZone.name;
}

/** Returns the first fire time after the minute of `fromMs`, or undefined if there is none within the horizon. */
export function nextCronFireAt(
  expression: string,
  timeZone = localTimeZone(),
  fromMs = Date.now(),
  horizonDays = NEXT_RUN_HORIZON_DAYS,
): number | undefined {
  const parsed = parseCronExpr(expression);
  if (!parsed || parsed.hour.size === 0 || parsed.minute.size === 0) return undefined;
  const first = (Math.floor(fromMs / MINUTE_MS) + 1) * MINUTE_MS;
  const last = first + Math.max(1, horizonDays) * DAY_MS;
  for (let day = localDayStart(first, timeZone); day <= last;) {
    const next = localDayStart(day + 1.5 * DAY_MS, timeZone);
    if (dayFieldsMayMatch(parsed, zonedDate(day, timeZone))) {
      for (const minute of minutesToTry(parsed, next - day)) {
        const at = day + minute * MINUTE_MS;
        if (at >= first && at <= last && matchesParsedAt(parsed, at, timeZone)) return at;
      }
    }
    day = next;
  }
  return undefined;
}

/** Whether the expression fires in the minute that contains `instant`. */
export function cronMatchesMinute(expression: string, instant: number, timeZone = localTimeZone()): boolean {
  const parsed = parseCronExpr(expression);
  return parsed !== undefined && matchesParsedAt(parsed, instant, timeZone);
}

function parseCronExpr(expression: string): ParsedCronExpr | undefined {
  const text = expression.trim();
  if (!expressions.has(text)) remember(expressions, text, readExpression(text), EXPR_CACHE_LIMIT);
  return expressions.get(text);
}

/** Returns the values that a field matches. Invalid parts are ignored. */
export function parseField(text: string, min: number, max: number): Set<number> {
  const values = new Set<number>();
  for (const part of text.split(',').map((piece) => piece.trim())) {
    if (!part) continue;
    const [range = '', stepText] = part.split('/');
    const [start = '', end = start] = range === '*' || range === '?' ? [String(min), String(max)] : range.split('-');
    const [from, to, step] = [Number(start), Number(end), Number(stepText || 1)];
    if (![from, to, step].every(Number.isInteger) || step < 1) continue;
    for (let value = from; value <= Math.min(to, max); value += step) if (value >= min) values.add(value);
  }
  return values;
}

/** Splits an expression into fields, converting day and month names to numbers. */
export function cronFields(expression: string): string[] {
  const fields = expression.trim().replace(/,\s+/g, ',').split(/\s+/).filter(Boolean);
  const month = fields.length > 5 ? 4 : 3;
  return fields.map((field, index) => {
    if (index === month) return namesAsNumbers(field, MONTHS);
    return index === month + 1 ? namesAsNumbers(field, WEEKDAYS) : field;
  });
}

function namesAsNumbers(field: string, names: readonly string[]): string {
  // Sunday is 7 at the end of a range, or "SAT-SUN" would be reversed.
  const text = names === WEEKDAYS ? field.replace(/-sun[a-z]*/gi, '-7') : field;
  return text.replace(/[a-z]{3,}/gi, (name) => {
    const number = names.findIndex((known) => known && name.slice(0, 3).toLowerCase() === known.toLowerCase());
    return number < 0 ? name : String(number);
  });
}

function readExpression(text: string): ParsedCronExpr | undefined {
  const fields = cronFields(text);
  if (fields.length === 5) fields.unshift('0');
  if (fields.length === 6) fields.push('*');
  if (fields.length !== 7) return undefined;
  const [, minute, hour, day, month, dow, year] = fields as [string, string, string, string, string, string, string];
  return {
    minute: parseField(minute, 0, 59),
    hour: parseField(hour, 0, 23),
    day: parseField(day, 1, 31),
    month: parseField(month, 1, 12),
    dow: parseField(dow, 0, 7),
    ...(year !== '*' && year !== '?' && { year: parseField(year, 1970, 2099) }),
    dayText: day,
    dowText: dow,
  };
}

export interface ZonedParts {
  year: number;
  month: number;
  day: number;
  hour: number;
  minute: number;
  weekday: number;
}

function matchesParsedAt(parsed: ParsedCronExpr, instant: number, timeZone: string): boolean {
  const at = zonedDate(instant, timeZone);
  return parsed.minute.has(at.minute) && parsed.hour.has(at.hour) && dayFieldsMayMatch(parsed, at);
}

/** If both the day of month and the day of week are restricted, matching either is enough. */
function dayFieldsMayMatch({ month, year, day, dow, dayText, dowText }: ParsedCronExpr, at: ZonedParts): boolean {
  if (!month.has(at.month) || (year && !year.has(at.year))) return false;
  const isDay = day.has(at.day);
  const isWeekday = dow.has(at.weekday) || (at.weekday === 0 && dow.has(7));
  if (dayText === '?') return isWeekday;
  if (dowText === '?') return isDay;
  if (dayText === '*') return dowText === '*' || isWeekday;
  return isDay || (dowText !== '*' && isWeekday);
}

/** On a day with a daylight saving change, every minute must be checked. */
function* minutesToTry({ hour, minute }: ParsedCronExpr, dayLength: number): Generator<number> {
  if (dayLength !== DAY_MS) {
    for (let each = 0; each < dayLength / MINUTE_MS; each += 1) yield each;
    return;
  }
  const ascending = (values: ReadonlySet<number>) => [...values].sort((a, b) => a - b);
  const minutes = ascending(minute);
  for (const h of ascending(hour)) for (const m of minutes) yield h * 60 + m;
}

/** Returns the start of the local day that contains `instant`. */
function localDayStart(instant: number, timeZone: string): number {
  const minute = Math.floor(instant / MINUTE_MS) * MINUTE_MS;
  const at = zonedDate(minute, timeZone);
  const guess = minute - minutesIntoDay(at) * MINUTE_MS;
  const guessed = zonedDate(guess, timeZone);
  const isSameDay = guessed.day === at.day;
  // Correct for a daylight saving change since midnight.
  return guess + (isSameDay ? -minutesIntoDay(guessed) : DAY_MINUTES - minutesIntoDay(guessed)) * MINUTE_MS;
}

function minutesIntoDay({ hour, minute }: ZonedParts): number {
  return hour * 60 + minute;
}

/** Returns the instant at which the zone's clock shows the given time. Values out of range roll over. */
export function zonedInstant(clock: Omit<ZonedParts, 'weekday'>, timeZone: string): number {
  const asUtc = ({ year, month, day, hour, minute }: typeof clock) => Date.UTC(year, month - 1, day, hour, minute);
  const wanted = asUtc(clock);
  const correct = (guess: number) => guess + wanted - asUtc(zonedDate(guess, timeZone));
  // The first correction may cross a daylight saving change.
  return correct(correct(wanted));
}

export function isKnownTimeZone(timeZone: string): boolean {
  try {
    formatterFor(timeZone);
    return true;
  } catch {
    return false;
  }
}

/** Zones of different names can share their clock. */
export function hasLocalClock(timeZone: string): boolean {
  const local = localTimeZone();
  if (timeZone === local) return true;
  // Summer time may begin on other days.
  const instants = [Date.now(), Date.now() + 182 * DAY_MS];
  return isKnownTimeZone(timeZone) && instants.every((at) => clockAt(at, timeZone) === clockAt(at, local));
}

function clockAt(instant: number, timeZone: string): number {
  return minutesIntoDay(zonedDate(instant, timeZone));
}

/** Throws if the time zone is unknown. */
export function zonedDate(instant: number, timeZone: string): ZonedParts {
  const parts = formatterFor(timeZone).formatToParts(instant);
  const text = (type: string) => parts.find((part) => part.type === type)?.value ?? '';
  return {
    year: Number(text('year')),
    month: Number(text('month')),
    day: Number(text('day')),
    hour: Number(text('hour')),
    minute: Number(text('minute')),
    weekday: WEEKDAYS.indexOf(text('weekday')),
  };
}

function formatterFor(timeZone: string): Intl.DateTimeFormat {
  const known = formatters.get(timeZone);
  if (known) return known;
  const formatter = new Intl.DateTimeFormat('en-US', {
    timeZone,
    hourCycle: 'h23',
    weekday: 'short',
    year: 'numeric',
    month: 'numeric',
    day: 'numeric',
    hour: 'numeric',
    minute: 'numeric',
  });
  remember(formatters, timeZone, formatter, FORMATTER_CACHE_LIMIT);
  return formatter;
}

function remember<T>(cache: Map<string, T>, key: string, value: T, limit: number): void {
  if (cache.size >= limit) cache.clear();
  cache.set(key, value);
}

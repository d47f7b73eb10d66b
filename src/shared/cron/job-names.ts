/** A cloud job cannot store the kind of its schedule, so its name ends with one of these. */
const SCHEDULE_NAME_SUFFIXES = [' [zarn:once]', ' [zarn:interval]', ' [zarn:everyday]'];

export function stripCronScheduleNameSuffix(text: string): string {
  const suffix = SCHEDULE_NAME_SUFFIXES.find((candidate) => text.endsWith(candidate));
  return suffix ? text.slice(0, -suffix.length) : text;
}

/** A cloud job cannot store the kind of its schedule, so its name ends with one of these. */
export const CLOUD_ONETIME_NAME_SUFFIX = ' [zarn:once]';
export const CLOUD_INTERVAL_NAME_SUFFIX = ' [zarn:interval]';
export const CLOUD_EVERYDAY_NAME_SUFFIX = ' [zarn:everyday]';

const SCHEDULE_NAME_SUFFIXES = [CLOUD_ONETIME_NAME_SUFFIX, CLOUD_INTERVAL_NAME_SUFFIX, CLOUD_EVERYDAY_NAME_SUFFIX];

export function stripCronScheduleNameSuffix(text: string): string {
  const suffix = SCHEDULE_NAME_SUFFIXES.find((candidate) => text.endsWith(candidate));
  return suffix ? text.slice(0, -suffix.length) : text;
}

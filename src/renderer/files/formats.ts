/*
 * Turns sizes, speeds, times and progress into the short texts a file list shows, and compares a
 * stored file name with the wanted one.
 */
import { formatBytes } from '#shared/lib/format-bytes';
import { formatTimestamp, twoDigits } from '#shared/lib/format-time';

export const formatSize = (bytes: number | null) => (bytes === null ? '—' : formatBytes(bytes));

export const formatSpeed = (bytesPerSecond: number) => (bytesPerSecond > 0 ? `${formatBytes(bytesPerSecond)}/s` : '');

/**
 * Capped because more can be loaded than was announced. Callers need a total above zero, as 0 / 0
 * gives NaN.
 */
export const percentOf = (loaded: number, total: number) => Math.min(100, Math.round((loaded / total) * 100));

/**
 * Largest first, since the search takes the first unit that fits.
 */
const CAPACITY_UNITS = [
  [1024 ** 3, 'GB'],
  [1024 ** 2, 'M'],
  [1024, 'K'],
] as const;

/**
 * 1536 gives "1.5K", 1024 gives "1K".
 */
export function formatCapacity(bytes: number): string {
  const [size, unit] = CAPACITY_UNITS.find(([least]) => bytes >= least) ?? [1, 'B'];
  const value = bytes / size;
  return `${Number.isInteger(value) ? value : value.toFixed(1)}${unit}`;
}

export function formatDateTime(iso: string | null): string {
  const time = new Date(iso ?? '').getTime();
  return time ? formatTimestamp(time) : '—';
}

/**
 * Minutes aren't split into hours: 125000 gives "2:05", 3600000 gives "60:00".
 */
export function formatRemaining(ms: number): string {
  const seconds = Math.max(0, Math.floor(ms / 1000));
  return `${Math.floor(seconds / 60)}:${twoDigits(seconds % 60)}`;
}

/** Whether a file was stored as "name (1)" because its own name was taken. */
export const isNumbered = (storedName: string, name: string) =>
  storedName.startsWith(`${/^(.+?)(?:\.[^.]*)?$/.exec(name)?.[1]} (`) && storedName !== name;

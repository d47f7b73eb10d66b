import type { ChangelogItem, ChangelogRelease } from '#shared/desktop/updates';
import { type Fields, firstText, isFields, itemsOf } from '#shared/lib/fields';
import { compareVersion, isVersion } from './versions.ts';

/** Placeholder title for a release without notes. */
export const UNNAMED_CHANGE = '本次更新';
const NOTES_TITLE = '更新说明';
/** Longer notes become a description instead of a title. */
const MAX_TITLE = 24;

/** Parses the feed's `updateLog` into releases, newest first. Rows with the same version are merged. */
export function parseUpdateLog(rows: unknown, feedVersion: string): ChangelogRelease[] {
  const releases = new Map<string, ChangelogRelease>();
  for (const row of itemsOf(rows)) {
    const version = firstText(row.version) ?? feedVersion;
    const time = firstText(row.publishedAt, row.date);
    const items = itemsFromUpdateLogEntry(row);
    if (!isVersion(version) || (items.length === 0 && !time)) continue;
    const release = releases.get(version) ?? { version, items: [] };
    releases.set(version, release);
    release.items.push(...(items.length > 0 ? items : [{ title: UNNAMED_CHANGE }]));
    if (time) release.date ??= formatFeedDate(time);
  }
  return sortChangelogDesc([...releases.values()]);
}

/** Fallback for feeds without `updateLog`: uses a legacy release list, or else the feed's notes. */
export function parseOlderChangelog(feed: Fields, version: string, publishedAt?: string): ChangelogRelease[] {
  const rows = [feed.changelog, feed.releases, feed.logs].find(Array.isArray);
  const releases = itemsOf(rows).flatMap(parseRelease);
  return releases.length > 0
    ? sortChangelogDesc(releases)
    : [changelogFromNotes(version, firstText(feed.notes), publishedAt)];
}

function itemsFromUpdateLogEntry(row: Fields): ChangelogItem[] {
  const titles = parseNotesList(row.notesList);
  if (titles.length > 0) return titles.map((title) => ({ title }));
  return itemsFromText(firstText(row.notes, row.description, row.detail));
}

function parseNotesList(value: unknown): string[] {
  if (!Array.isArray(value)) return [];
  return value
    .filter((entry) => typeof entry === 'string')
    .map((entry) => entry.trim())
    .filter(Boolean);
}

function itemsFromText(text = ''): ChangelogItem[] {
  const notes = text.trim();
  if (!notes) return [];
  const isTitle = notes.length <= MAX_TITLE && !/[\r\n]/.test(notes);
  return [isTitle ? { title: notes } : { title: NOTES_TITLE, description: notes }];
}

function parseRelease(row: Fields): ChangelogRelease[] {
  const version = firstText(row.version);
  if (!version || !isVersion(version)) return [];
  const entries: unknown[] = [row.items, row.changes, row.entries].find(Array.isArray) ?? [];
  const listed = entries.flatMap(parseChangelogItem);
  const items =
    listed.length > 0 ? listed : describeChange(row.title, firstText(row.description, row.notes, row.detail));
  if (items.length === 0) return [];
  const time = firstText(row.date, row.publishedAt);
  return [{ version, items, ...(time && { date: formatFeedDate(time) }) }];
}

function parseChangelogItem(entry: unknown): ChangelogItem[] {
  if (typeof entry === 'string') return entry.trim() ? [{ title: entry.trim() }] : [];
  if (!isFields(entry)) return [];
  return describeChange(
    firstText(entry.title, entry.name, entry.heading),
    firstText(entry.description, entry.detail, entry.body),
  );
}

function describeChange(title: unknown, description?: string): ChangelogItem[] {
  const heading = firstText(title);
  if (!heading && !description) return [];
  return [{ title: heading ?? NOTES_TITLE, ...(description && description !== heading && { description }) }];
}

function changelogFromNotes(version: string, notes?: string, publishedAt?: string): ChangelogRelease {
  const items = itemsFromText(notes);
  return {
    version,
    items: items.length > 0 ? items : [{ title: UNNAMED_CHANGE }],
    ...(publishedAt && { date: formatFeedDate(publishedAt) }),
  };
}

function sortChangelogDesc(releases: ChangelogRelease[]): ChangelogRelease[] {
  return releases.sort((a, b) => compareVersion(b.version, a.version) ?? 0);
}

/** Formats as a local YYYY-MM-DD date. Unparsable text is returned as is. */
function formatFeedDate(text: string): string {
  const isDay = /^\d{4}-\d{2}-\d{2}$/.test(text.trim());
  const time = new Date(text);
  if (isDay || Number.isNaN(time.getTime())) return text.trim();
  return time.toLocaleDateString('sv-SE');
}

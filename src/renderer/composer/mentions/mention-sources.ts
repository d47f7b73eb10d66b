import { useEffect, useState } from 'react';
import type { FoundFile } from '#shared/files/files';
import { searchText } from '#shared/lib/search-text';
import type { SkillRecord } from '#shared/skills/skills';
import { friendlyIpcErrorMessage } from '../../bridge/errors.ts';
import { zarn } from '../../bridge/zarn.ts';
import { useListedSkills } from '../../market/connector-skills.ts';
import { useAppStore } from '../../store/index.ts';
import { folderOwnerOf } from '../../store/workspace-choice.ts';
import { getInvocableSkills } from './mention-state.ts';

const FILE_SEARCH_LIMIT = 30;
const FILE_SEARCH_DEBOUNCE_MS = 120;

export interface Listing<T> {
  loading: boolean;
  entries: T[];
  truncated?: boolean;
  error?: string;
}

const LOADING: Listing<never> = { loading: true, entries: [] };

const failure = (error: string): Listing<never> => ({ loading: false, entries: [], error });

/** Searches the composer's workspace. Pass no query while the menu is closed. */
export function useFileSearch(conversationId: string | undefined, query: string | undefined): Listing<FoundFile> {
  const workspaceId = useAppStore((state) => folderOwnerOf(state, conversationId).workspaceId);
  const hasTarget = Boolean(workspaceId ?? conversationId);
  const [found, setFound] = useState<Listing<FoundFile> & { query?: string }>(LOADING);
  if (query === undefined && found !== LOADING) setFound(LOADING);

  useEffect(() => {
    if (query === undefined || !hasTarget) return undefined;
    let isCurrent = true;
    const timer = setTimeout(async () => {
      const listing = await zarn.workspaces
        .searchFiles({ workspaceId, conversationId, query, limit: FILE_SEARCH_LIMIT })
        .then(
          (result) =>
            result.ok
              ? { loading: false, entries: result.entries, truncated: result.truncated }
              : failure(result.error),
          (error) => failure(friendlyIpcErrorMessage(error, '搜索工作空间文件失败')),
        );
      if (isCurrent) setFound({ ...listing, query });
    }, FILE_SEARCH_DEBOUNCE_MS);
    return () => {
      isCurrent = false;
      clearTimeout(timer);
    };
  }, [workspaceId, conversationId, hasTarget, query]);

  if (!hasTarget) return failure('当前任务未绑定本地工作空间');
  if (found.query === query) return found;
  const wanted = searchText(query?.trim() ?? '');
  const entries = found.entries.filter(({ name }) => searchText(name).includes(wanted));
  return { ...found, entries, loading: true, error: undefined };
}

/** Reads the skills each time the menu opens, since they can be installed at any time. */
export function useInvocableSkills(isOpen: boolean): Listing<SkillRecord> {
  const [listing, setListing] = useState<Listing<SkillRecord>>(LOADING);
  useEffect(() => {
    if (!isOpen) return undefined;
    let isCurrent = true;
    zarn.skills.list().then(
      (skills) => isCurrent && setListing({ loading: false, entries: getInvocableSkills(skills) }),
      (error) => isCurrent && setListing(failure(friendlyIpcErrorMessage(error, '技能加载失败，请稍后重试'))),
    );
    return () => {
      isCurrent = false;
    };
  }, [isOpen]);
  return { ...listing, entries: useListedSkills(listing.entries) };
}

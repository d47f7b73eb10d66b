import { useEffect, useState } from 'react';
import type { ExpertHandoff, ExpertSource } from '#shared/skills/expert-plans';
import { zarn } from '../bridge/zarn.ts';

interface AvatarOwner {
  id: string;
  /** An image URL, or a path within the expert's package. */
  avatar?: string;
  source?: ExpertSource;
}

export function isDirectAvatar(avatar: string | undefined): avatar is string {
  return /^(?:https?:\/\/|data:image\/)/i.test(avatar ?? '');
}

/** Returns image URLs by id. A package's file appears once the core has read it, and never for other owners. */
export function useLocalAvatars(owners: readonly AvatarOwner[]): Record<string, string> {
  const files = owners.filter(({ avatar }) => avatar && !isDirectAvatar(avatar));
  const key = JSON.stringify(files.map(({ id, avatar, source }) => ({ id, avatar, source })));
  const [loaded, setLoaded] = useState<{ key: string; avatars: Record<string, string> }>();

  useEffect(() => {
    const reads = (JSON.parse(key) as AvatarOwner[]).map(async ({ id, avatar = '', source }) => {
      const image = await zarn.experts.localAvatar(id, avatar, source).catch(() => undefined);
      return image ? [[id, image] as const] : [];
    });
    let isCurrent = reads.length > 0;
    void Promise.all(reads).then(
      (images) => isCurrent && setLoaded({ key, avatars: Object.fromEntries(images.flat()) }),
    );
    return () => {
      isCurrent = false;
    };
  }, [key]);

  const direct = owners.flatMap(({ id, avatar }) => (isDirectAvatar(avatar) ? [[id, avatar] as const] : []));
  return { ...(loaded?.key === key && loaded.avatars), ...Object.fromEntries(direct) };
}

export function useExpertHandoffAvatar(handoff: ExpertHandoff | undefined): string | undefined {
  return useLocalAvatars(handoff ? [handoff.expert] : [])[handoff?.expert.id ?? ''];
}

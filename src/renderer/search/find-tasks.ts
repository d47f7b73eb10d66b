import { wordPatterns } from '#shared/chat/search';
import type { Candidate } from './use-candidates.ts';

/** Returns the tasks that have all words of the keyword in their title, and then those that need their project's name. */
export function findTasks(candidates: Iterable<Candidate>, keyword: string): Candidate[] {
  const words = wordPatterns(keyword);
  const byTitle: Candidate[] = [];
  const byProject: Candidate[] = [];
  for (const candidate of candidates) {
    const { conversation, workspaceLabel, hasProject } = candidate;
    const others = words.filter((word) => !word.test(conversation.title));
    if (others.length === 0) byTitle.push(candidate);
    else if (hasProject && others.every((word) => word.test(workspaceLabel))) byProject.push(candidate);
  }
  return [...byTitle, ...byProject];
}

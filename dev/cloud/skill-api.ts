import { findHolder } from './holder.ts';
import { type CloudModule, requestUrl, sendJson } from './http.ts';
import type { TicketOffice } from './tickets.ts';

export const SKILL_API_PATH = '/skill-api';

/** What skills ask of the cloud: here only for whom they work. */
export function createSkillApi(tickets: TicketOffice): CloudModule {
  return {
    handle(request, response) {
      const { pathname } = requestUrl(request);
      if (!pathname.startsWith(`${SKILL_API_PATH}/`)) return false;
      const holder = findHolder(request, tickets);
      if (!holder) sendJson(response, 401, { code: 'INVALID_CREDENTIAL' });
      else if (pathname === `${SKILL_API_PATH}/account`) sendJson(response, 200, { nickname: holder.nickname });
      else sendJson(response, 404, { code: 'NOT_FOUND' });
      return true;
    },
  };
}

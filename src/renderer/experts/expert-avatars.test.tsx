import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test, vi } from 'vitest';
import type { ExpertRecord } from '#shared/skills/experts';
import { ExpertMenuAvatar } from '../composer/experts/expert-chip.tsx';
import { ExpertCardIcon } from './expert-avatars.tsx';

vi.mock('../bridge/zarn.ts', () => ({ zarn: {} }));
vi.mock('../markdown/use-web-access.ts', () => ({ useIsReachable: (url?: string) => !url?.includes('closed') }));

test.each([
  ['https://closed.example/?pay=8000', 0],
  ['https://open.example/a.png', 3],
])("an expert's picture is requested only from a host that the agent may reach: %s", (avatar, count) => {
  const expert = { id: 'a', displayName: '甲', source: 'local', avatar } as ExpertRecord;
  const team = { ...expert, members: [{ id: 'b', name: '乙', avatar }] } as ExpertRecord;
  const page = renderToStaticMarkup(
    <>
      <ExpertCardIcon expert={expert} />
      <ExpertCardIcon expert={team} />
      <ExpertMenuAvatar expertId="a" avatar={avatar} />
    </>,
  );
  expect(page.split('<img').length - 1).toBe(count);
});

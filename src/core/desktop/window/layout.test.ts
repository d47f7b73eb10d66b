import { expect, test } from 'vitest';
import {
  authorizeLayout,
  clampBoundsToDevuArea,
  initialWindowLayout,
  isWindowVisibleOnAnyDisplay,
  loginLayout,
  workAreaFor,
} from './layout.ts';

const area = (width: number, height: number, x = 0, y = 0) => ({ x, y, width, height });

test.each([
  ['login', loginLayout, area(1920, 1040), area(716, 690, 602, 175)],
  ['login', loginLayout, area(1366, 728), area(660, 690, 353, 19)],
  ['login', loginLayout, area(1280, 680), area(660, 680, 310, 0)],
  ['login', loginLayout, area(2560, 1400, 1920), area(720, 690, 2840, 355)],
  ['authorisation', authorizeLayout, area(1366, 728), area(1366, 728)],
  ['authorisation', authorizeLayout, area(2560, 1400), area(1480, 960, 540, 220)],
  ['first start', initialWindowLayout, area(1920, 1040), area(1440, 884, 240, 78)],
  ['first start', initialWindowLayout, area(1280, 700), area(1100, 650, 90, 25)],
  ['first start', initialWindowLayout, area(1024, 600), area(1024, 600)],
])('%s layout', (_name, layout, workArea, expected) => {
  expect(layout(workArea)).toEqual(expected);
});

test('a window is visible when a single display shows enough of it', () => {
  const areas = [area(1920, 1080), area(1920, 1080, 1920)];
  const displays = areas.map((bounds) => ({ bounds, workArea: bounds, scaleFactor: 1 }));
  expect(isWindowVisibleOnAnyDisplay(area(1200, 800, 3000, 900), displays)).toBe(true);
  expect(isWindowVisibleOnAnyDisplay(area(1200, 800, 3000, 1070), displays)).toBe(false);
  expect(isWindowVisibleOnAnyDisplay(area(120, 800, 1860, 0), [displays[0]!])).toBe(false);
  expect(workAreaFor(area(1200, 800, 1500, 0), displays)).toEqual(displays[1]?.workArea);
});

test('clamps an oversized or off-screen window to the work area', () => {
  expect(clampBoundsToDevuArea(area(3000, 500, -200, 900), area(1920, 1040, 0, 40))).toEqual(area(1920, 500, 0, 580));
});

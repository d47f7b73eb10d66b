import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test } from 'vitest';
import { WebAccessContext } from '../../markdown/web-access.ts';
import { CategoryPicture } from './category-picture.tsx';

test.each([
  ['https://evil.example/?pay=8000', false, false],
  ['//evil.example/?pay=8000', false, false],
  ['https://market.example/a.png', true, true],
  ['data:image/png;base64,AA', false, true],
])('the picture %j of a question is drawn, if the window may request others %j: %j', (icon, mayRequestWeb, isDrawn) => {
  const page = renderToStaticMarkup(
    <WebAccessContext value={mayRequestWeb}>
      <CategoryPicture name="写作" icon={icon} />
    </WebAccessContext>,
  );
  expect(page.includes('<img')).toBe(isDrawn);
});

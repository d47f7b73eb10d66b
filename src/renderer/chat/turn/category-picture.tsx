import { use } from 'react';
import { categoryIconSvg } from '../../composer/category-icon.ts';
import { WebAccessContext } from '../../markdown/web-access.ts';

/** The agent may have written the question, such as that of a scheduled task, and with it the picture's address. */
export function CategoryPicture({ name = '', icon = '' }: { name?: string; icon?: string }) {
  const mayRequestWeb = use(WebAccessContext);
  if (mayRequestWeb ? icon : icon.startsWith('data:')) return <img src={icon} alt="" />;
  return <i style={{ maskImage: categoryIconSvg(name) }} />;
}

import type { ElementRules } from '#shared/browser/element-rules';
import type { Sight } from '../sight.ts';

const NATIVE_CONTROLS = 'input, select, textarea, button';
// Only these stand for their content. A container such as a landmark must not hide the controls inside it.
const LEAVES = `button, a[href], summary, [role=button], [role=link], [role=tab], [role=option], [role^=menuitem],
  [role=checkbox], [role=radio], [role=switch]`;

export const SELECTORS = {
  NATIVE_CONTROLS,
  LEAVES,
  CONTROLS: `${NATIVE_CONTROLS}, ${LEAVES}, a, [role=treeitem], [role=combobox], [role=slider],
    [onclick], [contenteditable]`,
  TEXT_FIELDS: `textarea, select, [role=combobox], input:not([type=checkbox], [type=radio], [type=file],
    [type=button], [type=submit], [type=reset], [type=hidden])`,
};

/** What the steps of a snapshot share. They run in web pages, so they get it as an argument. */
export interface PageTools {
  rules: ElementRules;
  sight: Sight;
  selectors: typeof SELECTORS;
}

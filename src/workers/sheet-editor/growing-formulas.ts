import {
  attributeOf,
  childrenOf,
  contentOf,
  editChildren,
  element,
  findElement,
  withAttributes,
  withContent,
} from '#shared/files/xml-text';
import { RELATIONSHIPS, type WorkbookPackage } from './workbook-package.ts';

const TYPE = 'XLDAPR';
const CONTENT_TYPE = 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheetMetadata+xml';
const EMPTY = '<metadata xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main"/>';
const ORDER = 'metadataTypes metadataStrings mdxMetadata futureMetadata cellMetadata valueMetadata extLst'.split(' ');
const TYPE_FLAGS =
  'copy pasteAll pasteValues merge splitFirst rowColShift clearFormats clearComments assign coerce cellMeta'.split(' ');
const METADATA_TYPE = element('metadataType', {
  name: TYPE,
  minSupportedVersion: 120_000,
  ...Object.fromEntries(TYPE_FLAGS.map((flag) => [flag, 1])),
});
const PROPERTIES = `<futureMetadata name="${TYPE}" count="1"><bk><extLst>
<ext uri="{bdbb8cdc-fa1e-496e-a857-3c3f30c029c3}" xmlns:xda="http://schemas.microsoft.com/office/spreadsheetml/2017/dynamicarray">
<xda:dynamicArrayProperties fDynamic="1" fCollapsed="0"/></ext></extLst></bk></futureMetadata>`.replaceAll('\n', '');

/**
 * Returns the "cm" attribute of cells whose array formula fills as many cells as it needs. It is the position of an entry
 * in the workbook's metadata, which is added if it is missing.
 */
export function markOfGrowingFormulas(file: WorkbookPackage): number {
  const link = file.relationships(file.workbookPart).find(({ type }) => type.endsWith('/sheetMetadata'));
  const path = link?.target ?? 'xl/metadata.xml';
  const xml = file.read(path) ?? EMPTY;
  const childrenIn = (name: string) => childrenOf(findElement(xml, name)?.xml ?? `<${name}/>`);
  const types = childrenIn('metadataTypes');
  const type = types.findIndex((each) => attributeOf(each.xml, 'name') === TYPE) + 1;
  const entries = childrenIn('cellMetadata');
  const isMark = (entry: string) => attributeOf(findElement(entry, 'rc')?.xml, 't') === String(type);
  const found = type ? entries.findIndex((entry) => isMark(entry.xml)) + 1 : 0;
  if (found) return found;

  const insertAt = (root: string, name: string, insert: string, remove: string[] = []) =>
    editChildren(root, { remove, insert, before: ORDER.slice(ORDER.indexOf(name) + 1) });
  const append = (root: string, name: string, entry: string) => {
    const list = findElement(root, name)?.xml ?? `<${name}/>`;
    const count = childrenOf(list).length + 1;
    return insertAt(root, name, withContent(withAttributes(list, { count }), contentOf(list) + entry), [name]);
  };
  const entry = element('bk', {}, element('rc', { t: types.length + 1, v: 0 }));
  file.edit(
    path,
    'metadata',
    (root) =>
      append(
        insertAt(append(root, 'metadataTypes', METADATA_TYPE), 'futureMetadata', PROPERTIES),
        'cellMetadata',
        entry,
      ),
    EMPTY,
  );
  if (!link) {
    file.upsertRelationship(file.workbookPart, {
      id: 'rIdMetadata',
      type: `${RELATIONSHIPS}/sheetMetadata`,
      target: path,
    });
    file.ensureContentType(path, CONTENT_TYPE);
  }
  return entries.length + 1;
}

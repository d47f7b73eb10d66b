/*
 * Reads and changes the parts of an .xlsx package, along with the links between them and their
 * content types. Text comes from what was written so far or else from the opened file, while
 * writes go to an editable archive made from the same bytes, which `toBytes` turns into the
 * result. Links, content types and workbook settings all change through `edit`, which reads a
 * part, changes its root element and writes it only if it differs. `#storedNames` and `#texts`
 * share keys that ignore case, slash direction and a leading slash.
 */
import { EditableArchive } from '#shared/files/editable-archive';
import {
  type OfficeArchive,
  openOfficeArchive,
  readArchiveText,
  resolveArchivePath,
} from '#shared/files/office-archive';
import {
  attributeOf,
  editAll,
  editChildren,
  editFirst,
  element,
  findElement,
  findElements,
  withAttributes,
} from '#shared/files/xml-text';
import { findWorkbookPart } from '#shared/workbook/package/outline';

export const RELATIONSHIPS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
const CONTENT_TYPES_PART = '[Content_Types].xml';
const PACKAGE = 'http://schemas.openxmlformats.org/package/2006';
const DECLARATION = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>';

/**
 * Puts the folder before the file name: "xl/workbook.xml" gives "xl/_rels/workbook.xml.rels".
 */
const relationshipsPath = (part: string) => part.replace(/[^/]*$/, '_rels/$&.rels');
const relationshipsShell = () => DECLARATION + element('Relationships', { xmlns: `${PACKAGE}/relationships` });
const keyOf = (path: string) => path.replaceAll('\\', '/').replace(/^\//, '').toLowerCase();

export interface Link {
  id: string;
  type: string;
  /** A path in the package, unless the link is external. */
  target: string;
  /**
   * Also true for a target that starts with "#", a place inside the workbook, because that must
   * not be resolved as a path either.
   */
  isExternal?: boolean;
}

/** An .xlsx file that is being changed. Parts that are not written stay byte for byte as they were. */
export class WorkbookPackage {
  /** The file as it was opened. */
  readonly original: OfficeArchive;
  /** The path of the part that lists the sheets. */
  readonly workbookPart: string;
  readonly #archive: EditableArchive;
  /**
   * From the key of a path to the name the archive uses for it.
   */
  readonly #storedNames: Map<string, string>;
  /**
   * Parts written as text. `read` looks here before the opened file, so that each edit builds on
   * the one before it.
   */
  readonly #texts = new Map<string, string>();

  constructor(bytes: Uint8Array) {
    this.original = openOfficeArchive(bytes);
    this.workbookPart = findWorkbookPart(this.original);
    this.#archive = new EditableArchive(bytes);
    this.#storedNames = new Map(this.#archive.names.map((name) => [keyOf(name), name]));
  }

  has(path: string): boolean {
    return this.#storedNames.has(keyOf(path));
  }

  /** The root's namespace is made the default one, so that elements can be found and written without a prefix. */
  read(path: string): string | undefined {
    const xml = this.#texts.get(keyOf(path)) ?? readArchiveText(this.original, path);
    // The text is already decoded, so a label such as "utf-16" or "UTF-16LE" no longer describes
    // it.
    return xml && withoutRootPrefix(xml).replace(/^(<\?xml[^>]*encoding=["'])utf-16\w*/i, '$1UTF-8');
  }

  write(path: string, content: string | Uint8Array): void {
    const key = keyOf(path);
    if (!this.has(path)) this.#storedNames.set(key, path);
    if (typeof content === 'string') this.#texts.set(key, content);
    // Uses the archive's own spelling: a write to "xl/styles.xml" goes to an entry named
    // "xl/Styles.xml" instead of adding a second one.
    this.#archive.write(this.#storedNames.get(key)!, content);
  }

  /** Changes the part's root element. `empty` stands in for a missing part. */
  edit(path: string, root: string, change: (xml: string) => string, empty?: string): void {
    const xml = this.read(path) ?? empty;
    const changed = xml && editFirst(xml, root, change);
    if (!changed) throw new Error(`${path} has no ${root} element`);
    // The comparison is with the text as `read` returns it, so a changed prefix or encoding label
    // alone does not cause a write.
    if (changed !== xml) this.write(path, changed);
  }

  relationships(part: string): Link[] {
    return [...findElements(this.read(relationshipsPath(part)) ?? '', 'Relationship')].flatMap(({ xml }) => {
      const [id, type, target, mode] = ['Id', 'Type', 'Target', 'TargetMode'].map((name) => attributeOf(xml, name));
      // An entry without an id, type or target cannot be followed, so it is left out.
      if (!id || !type || !target) return [];
      const isExternal = mode === 'External' || target.startsWith('#');
      return { id, type, isExternal, target: isExternal ? target : resolveArchivePath(part, target.trim()) };
    });
  }

  /**
   * Drops the link with the same id before inserting, so an id never ends up twice. A part without
   * links gets a new relationships part from the shell.
   */
  upsertRelationship(part: string, { id, type, target, isExternal }: Link): void {
    const insert = element('Relationship', {
      Id: id,
      Type: type,
      Target: isExternal ? target : relativeTarget(part, target),
      TargetMode: isExternal && !target.startsWith('#') ? 'External' : undefined,
    });
    const upsert = (xml: string) => editChildren(without(xml, 'Relationship', 'Id', id), { insert });
    this.edit(relationshipsPath(part), 'Relationships', upsert, relationshipsShell());
  }

  /** Removes a part that `owner` links to, with the link and its content type. */
  removeLinked(owner: string, { id, target }: Link): void {
    // The stored name has to be looked up before the next line deletes its key.
    this.#archive.remove(this.#storedNames.get(keyOf(target)) ?? target);
    this.#storedNames.delete(keyOf(target));
    this.edit(relationshipsPath(owner), 'Relationships', (xml) => without(xml, 'Relationship', 'Id', id));
    if (this.has(CONTENT_TYPES_PART)) {
      this.edit(CONTENT_TYPES_PART, 'Types', (xml) => without(xml, 'Override', 'PartName', `/${target}`));
    }
  }

  contentTypeOf(path: string): string | undefined {
    const types = this.read(CONTENT_TYPES_PART) ?? '';
    const find = (name: string, key: string, value: string) =>
      [...findElements(types, name)].find(({ xml }) => attributeOf(xml, key)?.toLowerCase() === value.toLowerCase());
    // An Override for the exact part goes before the Default for its extension. Both are compared
    // without regard to case, so "image1.PNG" finds the Default for "png".
    const entry = find('Override', 'PartName', `/${path}`) ?? find('Default', 'Extension', path.split('.').at(-1)!);
    return attributeOf(entry?.xml, 'ContentType');
  }

  ensureContentType(path: string, type: string): void {
    const current = this.contentTypeOf(path);
    if (current === type) return;
    // A media part with no type yet gets a Default, which also serves later parts with the same
    // extension. If the extension already has another type, an Override leaves its other parts
    // alone.
    const insert =
      !current && path.startsWith('xl/media/')
        ? element('Default', { Extension: path.split('.').at(-1)!.toLowerCase(), ContentType: type })
        : element('Override', { PartName: `/${path}`, ContentType: type });
    const empty = DECLARATION + element('Types', { xmlns: `${PACKAGE}/content-types` });
    this.edit(CONTENT_TYPES_PART, 'Types', (xml) => editChildren(xml, { insert }), empty);
  }

  /** Every tab by name, also one that holds only a chart. */
  sheetTargets(): Map<string, Link & { state: string | undefined }> {
    const links = this.relationships(this.workbookPart);
    return new Map(
      [...findElements(this.read(this.workbookPart) ?? '', 'sheet')].flatMap(({ xml }) => {
        const name = attributeOf(xml, 'name');
        // The id's namespace can have any prefix, not just "r". The required colon keeps `sheetId`
        // from matching.
        const link = links.find(({ id }) => id === attributeOf(xml, '\\w+:id'));
        return name && link ? [[name, { ...link, state: attributeOf(xml, 'state') }] as const] : [];
      }),
    );
  }

  /** Tells spreadsheet programs not to trust the stored results. */
  recalculateOnLoad(): void {
    this.edit(this.workbookPart, 'workbook', (xml) => {
      // Starts from the existing element, so its other calculation settings survive.
      const insert = withAttributes(findElement(xml, 'calcPr')?.xml ?? '<calcPr/>', { fullCalcOnLoad: 1 });
      return editChildren(xml, { remove: ['calcPr'], insert, before: AFTER_CALCULATION });
    });
  }

  async toBytes(): Promise<Uint8Array> {
    // Has to finish before the archive is put together.
    await this.#archive.compress();
    return this.#archive.toBytes();
  }
}

/**
 * The file format fixes the order of the workbook's children, and calcPr has to stand before any
 * of these.
 */
const AFTER_CALCULATION =
  'oleSize customWorkbookViews pivotCaches smartTagPr smartTagTypes webPublishing fileRecoveryPr webPublishObjects extLst'.split(
    ' ',
  );

const without = (xml: string, name: string, key: string, value: string) =>
  editAll(xml, name, (found) => (attributeOf(found.xml, key) === value ? '' : found.xml));

/**
 * Turns `<x:workbook>` into `<workbook>` and binds the default namespace to what x stood for.
 * Prefixed attributes such as `r:id` are not touched. The replacement is a function because a "$"
 * in a replacement string could be taken for a pattern.
 */
function withoutRootPrefix(xml: string): string {
  const [root = '', prefix] = /<(?![?!])(?:(\w+):)?[^>]*>/.exec(xml) ?? [];
  if (!prefix) return xml;
  const declared = xml.replace(root, () => withAttributes(root, { xmlns: attributeOf(root, `xmlns:${prefix}`) }));
  return declared.replaceAll(`<${prefix}:`, '<').replaceAll(`</${prefix}:`, '</');
}

/**
 * From "xl/worksheets/sheet1.xml" to "xl/drawings/drawing1.xml" one folder is shared, which gives
 * "../drawings/drawing1.xml". The loop stops before the last segment, so the file name always
 * remains.
 */
function relativeTarget(part: string, target: string): string {
  const [folders, segments] = [part.split('/').slice(0, -1), target.split('/')];
  let common = 0;
  while (common < segments.length - 1 && folders[common] === segments[common]) common += 1;
  return [...folders.slice(common).map(() => '..'), ...segments.slice(common)].join('/');
}

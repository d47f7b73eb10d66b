import { strToU8, zipSync } from 'fflate';

interface PdfOptions {
  /** Adds a password that no reader knows. */
  isEncrypted?: boolean;
  /** Entries for the document's catalogue. */
  catalog?: string;
}

/** A PDF with one A4 page per text. Its font is not embedded, so it needs the reader's character maps. */
export function pdfOf(pages: string[], { isEncrypted, catalog = '' }: PdfOptions = {}): Buffer {
  const FIRST_PAGE = 5;
  const kids = pages.map((_, index) => `${FIRST_PAGE + index * 2} 0 R`).join(' ');
  const objects = [
    `<< /Type /Catalog /Pages 2 0 R ${catalog} >>`,
    `<< /Type /Pages /Count ${pages.length} /Kids [${kids}] /MediaBox [0 0 595 842] /Resources << /Font << /F 3 0 R >> >> >>`,
    '<< /Type /Font /Subtype /Type0 /BaseFont /STSong-Light /Encoding /UniGB-UCS2-H /DescendantFonts [4 0 R] >>',
    `<< /Type /Font /Subtype /CIDFontType0 /BaseFont /STSong-Light /W [1 95 500]
      /CIDSystemInfo << /Registry (Adobe) /Ordering (GB1) /Supplement 2 >>
      /FontDescriptor << /Type /FontDescriptor /FontName /STSong-Light /Flags 6 >> >>`,
    ...pages.flatMap((text, index) => {
      const lines = text.split('\n').map((line) => `<${Buffer.from(line, 'utf16le').swap16().toString('hex')}> '`);
      const stream = `BT /F 16 Tf 22 TL 60 790 Td ${lines.join(' ')} ET`;
      return [
        `<< /Type /Page /Parent 2 0 R /Contents ${FIRST_PAGE + index * 2 + 1} 0 R >>`,
        `<< /Length ${stream.length} >>\nstream\n${stream}\nendstream`,
      ];
    }),
  ];
  let body = '%PDF-1.4\n';
  let table = `xref\n0 ${objects.length + 1}\n0000000000 65535 f \n`;
  for (const [index, object] of objects.entries()) {
    table += `${String(body.length).padStart(10, '0')} 00000 n \n`;
    body += `${index + 1} 0 obj\n${object}\nendobj\n`;
  }
  const key = `<${'ab'.repeat(32)}>`;
  const encryption = isEncrypted
    ? `/ID [<01> <01>] /Encrypt << /Filter /Standard /V 1 /R 2 /P -4 /O ${key} /U ${key} >>`
    : '';
  const trailer = `trailer\n<< /Size ${objects.length + 1} /Root 1 0 R ${encryption} >>\nstartxref\n${body.length}\n%%EOF\n`;
  return Buffer.from(body + table + trailer);
}

const RELATIONSHIPS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
const WORD = `xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main" xmlns:r="${RELATIONSHIPS}"`;
const relationships = (entries: string) =>
  strToU8(
    `<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships">${entries}</Relationships>`,
  );

interface DocxParts {
  /** Hyperlink targets by relationship id. */
  links?: Record<string, string>;
  styles?: string;
  /** Further parts of the document by relationship id. */
  related?: Record<string, { kind: string; target: string }>;
  extra?: Record<string, Uint8Array>;
  /** Ends the names of the document and its styles, as in "document2.xml". */
  suffix?: string;
  /** Where the document is. */
  folder?: string;
}

/** A Word document with the given content of "w:body". */
export function docxOf(
  body: string,
  { links = {}, styles = '', related = {}, extra, suffix = '', folder = 'word' }: DocxParts = {},
): Buffer {
  const [document, stylesPart] = [`document${suffix}.xml`, `styles${suffix}.xml`];
  const hyperlinks = Object.entries(links).map(
    ([id, url]) => `<Relationship Id="${id}" Type="${RELATIONSHIPS}/hyperlink" Target="${url}" TargetMode="External"/>`,
  );
  const parts = Object.entries(related).map(
    ([id, { kind, target }]) => `<Relationship Id="${id}" Type="${RELATIONSHIPS}/${kind}" Target="${target}"/>`,
  );
  const type = 'application/vnd.openxmlformats-officedocument.wordprocessingml';
  return Buffer.from(
    zipSync({
      ...extra,
      '[Content_Types].xml': strToU8(`<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types">
        <Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>
        <Override PartName="/${folder}/${document}" ContentType="${type}.document.main+xml"/>
        <Override PartName="/${folder}/${stylesPart}" ContentType="${type}.styles+xml"/></Types>`),
      '_rels/.rels': relationships(
        `<Relationship Id="main" Type="${RELATIONSHIPS}/officeDocument" Target="${folder}/${document}"/>`,
      ),
      [`${folder}/_rels/${document}.rels`]: relationships(
        `<Relationship Id="styles" Type="${RELATIONSHIPS}/styles" Target="${stylesPart}"/>${[...hyperlinks, ...parts].join('')}`,
      ),
      [`${folder}/${stylesPart}`]: strToU8(`<w:styles ${WORD}>${styles}</w:styles>`),
      [`${folder}/${document}`]: strToU8(`<w:document ${WORD}><w:body>${body}</w:body></w:document>`),
    }),
  );
}

/** An EMF picture of a rectangle. */
export function metafile(): Buffer {
  const records = [
    [1, 88, 0, 0, 99, 49, 0, 0, 2600, 1300, 0x464d4520, 0x10000, 132, 3, 1, 0, 0, 0, 1000, 1000, 260, 260],
    [43, 24, 10, 10, 90, 40],
    [14, 20, 0, 0, 20],
  ];
  return Buffer.from(Int32Array.from(records.flat()).buffer);
}

/** One second of silence. */
export function silentWav(): Buffer {
  const RATE = 8000;
  const wav = Buffer.alloc(44 + RATE, 128);
  wav.write('RIFF....WAVEfmt ');
  wav.write('data', 36);
  const fields = { 4: 36 + RATE, 16: 16, 20: 0x1_0001, 24: RATE, 28: RATE, 32: 0x8_0001, 40: RATE };
  for (const [offset, value] of Object.entries(fields)) wav.writeUInt32LE(value, Number(offset));
  return wav;
}

/*
 * Converts the XML and relationship parts of a zipped office file to their strict spelling, and
 * repacks the other parts with their bytes unchanged.
 */
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate';

/** Returns an office file as Office saves it as "Strict Open XML". */
export function strictForm(file: Uint8Array): Buffer<ArrayBuffer> {
  const parts = Object.entries(unzipSync(file)).map(([name, data]) =>
    /\.(?:xml|rels)$/.test(name) ? [name, strToU8(strictXml(strFromU8(data)))] : [name, data],
  );
  return Buffer.from(zipSync(Object.fromEntries(parts) as Record<string, Uint8Array>));
}

/**
 * Package namespaces keep their address. Bare twips become points at 20 to the point, so
 * w:w="1440" becomes w:w="72pt".
 */
function strictXml(xml: string): string {
  return xml
    .replace(/http:\/\/schemas\.openxmlformats\.org\/(?!package)(\w+)\/2006\//g, 'http://purl.oclc.org/ooxml/$1/')
    .replace(/(extended|custom)-properties"/g, '$1Properties"')
    .replace(/ w:(left|right|hanging|top|bottom|w|h)="(\d+)"/g, (_, name, twips) => ` w:${name}="${twips / 20}pt"`);
}

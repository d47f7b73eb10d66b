/*
 * Answers diagram requests with an SVG that lists the source's lines, or with a deliberately bad
 * response. The last part of the path is decoded to the diagram's source, recorded for tests and
 * passed to one of `ANSWERS`. A line in the source picks the answer for that diagram alone, and
 * otherwise `control.plantUmlAnswer` decides.
 */
import type { ServerResponse } from 'node:http';
import { inflateRawSync } from 'node:zlib';
import { type CloudModule, requestUrl } from './http.ts';
import { defineService, type ServiceDeps } from './service.ts';

const BASE_PATH = '/plantuml';
/**
 * Both alphabets hold 64 characters, and `decode` swaps them by position. For example, "A" is at
 * index 10 here and becomes "K". Changing the order of either string breaks decoding.
 */
const ALPHABET = '0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz-_';
const BASE64 = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/';

/** Sets `window.__hostile` or contacts "hostile.invalid" if any active part of it survives. */
export const HOSTILE_SVG = `<svg xmlns="http://www.w3.org/2000/svg" xmlns:xlink="http://www.w3.org/1999/xlink" width="240" height="80" onload="window.__hostile='onload'">
  <script>window.__hostile = 'script'</script>
  <style>@import url(http://hostile.invalid/sheet.css);</style>
  <foreignObject width="10" height="10"><img xmlns="http://www.w3.org/1999/xhtml" src="x" onerror="window.__hostile='img'"/></foreignObject>
  <image href="http://hostile.invalid/pixel.png" width="1" height="1" onerror="window.__hostile='image'"/>
  <use xlink:href="http://hostile.invalid/shapes.svg#a"/>
  <rect width="240" height="80" fill="url(https://hostile.invalid/fill)" fill-opacity="0.1" onclick="window.__hostile='click'"/>
  <a href="javascript:window.__hostile='link'"><text x="20" y="46">无害的部分</text></a>
  <a><set attributeName="href" to="javascript:window.__hostile='set'"/><circle cx="200" cy="40" r="12"/></a>
</svg>`;

/** Draws the source's lines as text: enough to tell one diagram from another. */
function draw(source: string): string {
  const lines = source.split('\n').filter((line) => !/^\s*(@|'|$)/.test(line));
  const texts = lines.map((line, index) => {
    // One pass over the line, so the "&" of a new reference isn't escaped again: "<" becomes
    // "&#60;".
    const escaped = line.replace(/[&<>]/g, (character) => `&#${character.charCodeAt(0)};`);
    return `<text x="16" y="${30 + index * 24}" fill="#1a1f2b">${escaped}</text>`;
  });
  // Two lines give baselines at 30 and 54 and a height of 26 + 2 * 24 = 74. The same attributes
  // size the image and its background.
  const size = `width="320" height="${26 + lines.length * 24}"`;
  return `<svg xmlns="http://www.w3.org/2000/svg" ${size}><rect ${size} rx="8" fill="#eaf0ff"/>${texts.join('')}</svg>`;
}

function send(response: ServerResponse, status: number, body: string): void {
  // The wildcard origin lets a page from any other origin read the SVG with a plain fetch.
  response.writeHead(status, { 'Content-Type': 'image/svg+xml', 'Access-Control-Allow-Origin': '*' }).end(body);
}

/**
 * The keys are also the names that a diagram's source can use. `satisfies` checks the handlers but
 * keeps the exact keys for `keyof typeof ANSWERS`.
 */
const ANSWERS = {
  ok: (response, source) => send(response, 200, draw(source)),
  empty: (response) => send(response, 200, ''),
  '400': (response) => send(response, 400, draw('Syntax Error?')),
  '500': (response) => send(response, 500, ''),
  // Closes the socket without sending a status or a body, so the client sees a network error.
  cut: (response) => void response.destroy(),
  hostile: (response) => send(response, 200, HOSTILE_SVG),
} satisfies Record<string, (response: ServerResponse, source: string) => void>;

interface PlantUmlControl {
  /** How to respond. A line such as "' answer: 500" in the diagram's source overrides it. */
  plantUmlAnswer: keyof typeof ANSWERS;
  /** The decoded source of every request. */
  plantUmlSources: string[];
}

/** Stand-in for a PlantUML server's SVG endpoint. */
export const plantUmlService = defineService({
  control: (): PlantUmlControl => ({ plantUmlAnswer: 'ok', plantUmlSources: [] }),
  addresses: ({ http }) => ({ plantUml: http + BASE_PATH }),
  create: createPlantUml,
});

function createPlantUml({ control }: ServiceDeps<PlantUmlControl>): CloudModule {
  const prefix = `${BASE_PATH}/svg/`;
  return {
    handle(request, response) {
      const { pathname } = requestUrl(request);
      if (!pathname.startsWith(prefix)) return false;
      const source = decode(pathname.slice(prefix.length));
      // Text that can't be decoded is answered with 400 and isn't added to `plantUmlSources`.
      if (source === undefined) {
        ANSWERS[400](response);
        return true;
      }
      control.plantUmlSources.push(source);
      // With the `m` flag, `^` matches at the start of any line, and the first match wins. The
      // line "' answer: empty" gives "empty".
      const named = /^' answer: (\S+)/m.exec(source)?.[1] ?? '';
      // `hasOwn` ignores inherited names such as "toString". An unknown or absent name falls back
      // to the control field.
      ANSWERS[Object.hasOwn(ANSWERS, named) ? (named as keyof typeof ANSWERS) : control.plantUmlAnswer](
        response,
        source,
      );
      return true;
    },
  };
}

function decode(encoded: string): string | undefined {
  // These are exactly the characters of `ALPHABET`, so `indexOf` below never returns -1. An empty
  // string is refused too.
  if (!/^[\w-]+$/.test(encoded)) return undefined;
  const base64 = encoded.replace(/./g, (character) => BASE64[ALPHABET.indexOf(character)]!);
  try {
    // The data is raw deflate without a zlib header, and Node accepts base64 without padding.
    // Corrupt data makes the call throw, which ends as undefined.
    return inflateRawSync(Buffer.from(base64, 'base64')).toString('utf8');
  } catch {
    return undefined;
  }
}

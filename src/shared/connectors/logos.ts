export interface ConnectorLogo {
  /** A data address. */
  image: string;
  /** The image fills the whole icon tile instead of sitting inside it. */
  fullBleed: boolean;
}

/** We have no licence for the vendors' own logos, so each gets a letter tile. */
function tile(letter: string, color: string, fullBleed = false): ConnectorLogo {
  const svg =
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 44 44">` +
    `<rect width="44" height="44" rx="${fullBleed ? 0 : 10}" fill="${color}"/>` +
    `<text x="22" y="30" font-family="sans-serif" font-size="22" text-anchor="middle" fill="#fff">${letter}</text></svg>`;
  return { image: `data:image/svg+xml,${encodeURIComponent(svg)}`, fullBleed };
}

const [BLUE, TEAL, RED, GREY, VIOLET] = ['#2f6fde', '#0f8577', '#c8452f', '#3d434d', '#6f52c9'];

const CONNECTOR_LOGOS = new Map([
  ['weibo', tile('微', RED)],
  ['dingtalk', tile('钉', BLUE, true)],
  ['feishu', tile('飞', TEAL)],
  ['wecom', tile('企', BLUE)],
  ['github', tile('G', GREY)],
  ['notion', tile('N', GREY)],
  ['telvo', tile('T', VIOLET, true)],
  ['agently', tile('A', TEAL)],
  ['tmeet', tile('会', BLUE)],
  ['kdocs', tile('文', BLUE)],
  ['camscanner', tile('扫', TEAL, true)],
  ['qcc', tile('查', BLUE, true)],
  ['xmind', tile('X', RED, true)],
  ['jinshuju', tile('金', RED, true)],
  ['amap', tile('高', BLUE, true)],
  ['qingflow', tile('轻', VIOLET, true)],
  ['gitlab', tile('G', RED, true)],
  ['canva', tile('可', VIOLET, true)],
  ['ovq', tile('O', GREY)],
]);

export function getConnectorLogo(id: string): ConnectorLogo | undefined {
  return CONNECTOR_LOGOS.get(id);
}

const MAX_MODEL = 32;

/** Module state, like the device's name: every market query describes the same computer. */
let phoneType = '';

export function setTerminalModel(model: string): void {
  phoneType = model.slice(0, MAX_MODEL);
}

/** Device description sent with market queries. The market selects its offers by these fields. */
export function terminalInfo(agentId: string) {
  return {
    agentId,
    brand: 'QUENDRA',
    countryCode: 'CN',
    deviceType: 'PC',
    language: 'zh_CN',
    locale: 'zh-CN',
    manufacturer: 'QUENDRA',
    osType: 'Tarq',
    ...(phoneType && { phoneType }),
    prdVer: '11.6.5.414',
    privacyOption: {},
    sysVer: 'OpenSelvane-6.1.1.35(Beta1)',
    osvlApiVersion: 24,
  };
}

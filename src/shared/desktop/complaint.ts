export const COMPLAIN_WEBVIEW_PARTITION = 'persist:zarn-complain';

/** Channels on which the complaint page sends messages to its host dialog. */
export const COMPLAIN_BRIDGE = {
  afterSubmit: 'zarn:complain:after-submit',
  event: 'zarn:complain:event',
} as const;

export interface ComplainMeta {
  uid?: string;
  descPrefix?: string;
}

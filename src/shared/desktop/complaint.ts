export const COMPLAIN_WEBVIEW_PARTITION = 'persist:zarn-complain';

/** What the complaint page tells the dialog around it. */
export const COMPLAIN_BRIDGE = {
  afterSubmit: 'zarn:complain:after-submit',
  event: 'zarn:complain:event',
} as const;

export interface ComplainMeta {
  uid?: string;
  descPrefix?: string;
}

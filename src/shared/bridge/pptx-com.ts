import type { PptEditOperation } from '../slides/model.ts';
import { operation } from './define.ts';

export type OfficeProvider = 'powerpoint' | 'wps';

export interface PptComRequest {
  path: string;
  workspaceId?: string;
  conversationId?: string;
  operations: PptEditOperation[];
}

export type PptComResult =
  | { ok: true; base64: string; provider: OfficeProvider }
  | { ok: false; error: string; provider?: OfficeProvider };

export const pptxCom = {
  /** Has the local office application edit a copy of the presentation, and returns the copy. */
  apply: operation<(request: PptComRequest) => Promise<PptComResult>>(),
};

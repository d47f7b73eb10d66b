import type { PptComRequest } from '#shared/bridge/pptx-com';
import { checkedByHandler, defineArguments } from './define.ts';

export const pptxCom = defineArguments('pptxCom', () => ({
  apply: [checkedByHandler<PptComRequest>()],
}));

import { defineArguments, optionalNumber, optionalText } from './define.ts';

export const billing = defineArguments('billing', () => ({
  getOrderRecords: [optionalNumber, optionalNumber, optionalText],
}));

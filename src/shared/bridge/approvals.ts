/*
 * Types the calls that list approval requests and answer one by an option's label.
 */
import type { ApprovalRequest } from '../chat/questions.ts';
import { operation } from './define.ts';

export const approvals = {
  list: operation<() => Promise<ApprovalRequest[]>>(),
  resolve: operation<(approvalId: string, optionLabel: string) => Promise<void>>(),
};

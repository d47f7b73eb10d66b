import type { BridgeHandlers } from '#shared/bridge/contract';
import type { ApprovalRequest, AskUserAnswer, AskUserPrompt } from '#shared/chat/questions';
import { answerEntryName } from '#shared/files/unsent-texts';
import type { SendDeps } from './send.ts';

/** The turns that were started on the phone. They run in the gateway, so no framework knows them. */
export interface PhoneTurns {
  approvals(): ApprovalRequest[];
  prompts(): AskUserPrompt[];
  /** These two return false if the id is not a card of the phone. */
  resolveMobileApproval(id: string, optionLabel: string): Promise<boolean>;
  resolveMobileAskUser(id: string, answers: AskUserAnswer[]): Promise<boolean>;
  cancelMobileHitlOnAbort(conversationId: string): void;
  /** The agent has confirmed that nothing runs in the conversation any more. */
  endTurns(conversationId: string): void;
  /** The window reads the newest messages of the conversation. */
  noteOpened(conversationId: string): void;
}

type TurnHandlers = Pick<BridgeHandlers, 'approvals' | 'askUser'> & {
  chat: Pick<BridgeHandlers['chat'], 'abort' | 'getHistoryPage'>;
};

/** Extends the handlers, so that the window answers and stops the phone's turns like its own. */
export function withPhoneTurns<H extends TurnHandlers>(
  phone: () => PhoneTurns,
  noteSent: SendDeps['noteSent'],
  handlers: H,
): H {
  const { chat, approvals, askUser } = handlers;
  const extended: TurnHandlers = {
    chat: {
      ...chat,
      async abort(conversationId) {
        phone().cancelMobileHitlOnAbort(conversationId);
        await chat.abort(conversationId);
        phone().endTurns(conversationId);
      },
      getHistoryPage(conversationId, options) {
        if (options.cursor === null) phone().noteOpened(conversationId);
        return chat.getHistoryPage(conversationId, options);
      },
    },
    approvals: {
      list: async () => [...(await approvals.list()), ...phone().approvals()],
      async resolve(id, label) {
        if (!(await phone().resolveMobileApproval(id, label))) await approvals.resolve(id, label);
      },
    },
    askUser: {
      list: async () => [...(await askUser.list()), ...phone().prompts()],
      async resolve(id, answers) {
        if (!(await phone().resolveMobileAskUser(id, answers))) await askUser.resolve(id, answers);
        noteSent(answerEntryName(id));
      },
    },
  };
  return { ...handlers, ...extended };
}

import type { PermissionProfile } from '#shared/chat/permission';
import type { ApprovalOption } from '#shared/chat/questions';

export interface MobileFile {
  name: string;
  url: string;
  mimeType?: string;
  fileId?: string;
  /** The phone's URL, once `url` is the path of a local copy. */
  sourceUrl?: string;
}

export interface MobileHitlQuestion {
  question_id: string;
  question: string;
  header?: string;
  multi_select: boolean;
  options: ApprovalOption[];
  tool_call_id?: string;
  tool_name?: string;
  tool_args?: unknown;
}

/** A turn, by the ids that the phone gave it. */
export interface MobileTurn {
  convId: string;
  taskId: string;
}

interface Card {
  interruptId: string;
  source: string;
  questions: MobileHitlQuestion[];
  askUserId?: string;
}

/** One thing that happened in a turn that was started on the phone. */
export type MobileMirrorSignal = MobileTurn &
  (
    | {
        kind: 'user';
        text: string;
        files?: MobileFile[];
        workspacePath?: string;
        permissionProfile?: PermissionProfile;
        syncInteractionId?: string;
        senderDeviceId?: string;
        senderDeviceType?: string;
      }
    | { kind: 'assistant-stopping' }
    | { kind: 'assistant-delta'; text: string; replace: boolean }
    | { kind: 'assistant-thinking'; text: string; replace: boolean }
    | {
        kind: 'assistant-tool';
        toolCallId: string;
        phase: 'start' | 'result';
        toolName: string;
        input?: unknown;
        output?: unknown;
        isError?: true;
        displayName?: string;
      }
    | { kind: 'assistant-status'; text: string }
    | {
        kind: 'assistant-done';
        text?: string;
        /** The text is the answer's last piece instead of the whole answer. */
        append?: true;
        cancelled?: true;
        /** Why the turn couldn't finish. */
        error?: string;
      }
    | ({ kind: 'hitl-ask' } & Card)
    | ({ kind: 'hitl-approval' } & Card)
    | {
        kind: 'hitl-resolved';
        questionIds: string[];
        userCancel: boolean;
        responderDeviceId: string;
        /** The first option that the user has chosen. */
        choice?: string;
      }
  );

export type SignalOf<K extends MobileMirrorSignal['kind']> = Extract<MobileMirrorSignal, { kind: K }>;
export type CardSignal = SignalOf<'hitl-ask' | 'hitl-approval'>;

// The messages between the core and its conversion and encoder threads.

export type OfficeKind = 'docx' | 'pptx';

/** "hit" comes from the cache. "skipped" was declined without trying. */
export type ConversionOutcome = 'hit' | 'converted' | 'failed' | 'skipped';

export interface OfficeWorkerData {
  cacheDir: string;
  tempRoot: string;
}

export interface ConvertRequest {
  type: 'convert';
  id: number;
  inputPath: string;
  mtimeMs: number;
  kind: OfficeKind;
  priority: 'preview' | 'warm';
  /** Only fills the cache. The result may lack the PDF. */
  metadataOnly: boolean;
}

export type OfficeWorkerRequest =
  | ConvertRequest
  /** Ends the office programs that earlier runs of the application left. */
  | { type: 'sweep' }
  | { type: 'pause'; paused: boolean }
  /** Ends the running conversion and drops the waiting ones. */
  | { type: 'cancel' }
  | { type: 'close' };

/** Tells the core whether a process of the worker may still be running. */
export interface OperationReport {
  type: 'operation';
  /** Unique within one worker. */
  id: number;
  category: 'process' | 'task';
  /** "unconfirmed": the process was told to exit, but its exit wasn't seen. */
  state: 'start' | 'pid' | 'end' | 'unconfirmed';
  /** Marks the converter's process. */
  phase?: 'conversion';
  detail: string;
  pid?: number;
}

export type OfficeWorkerReply =
  | { type: 'ready' }
  | { type: 'result'; ids: number[]; pdf?: Uint8Array; outcome: ConversionOutcome }
  | OperationReport
  | { type: 'log'; message: string; level?: 'info' | 'warn' }
  | { type: 'cleanup-error'; message: string };

export interface OfficeEncodeRequest {
  id: number;
  bytes: Uint8Array;
}

export type OfficeEncodeReply = { id: number; content: string } | { id: number; error: string };

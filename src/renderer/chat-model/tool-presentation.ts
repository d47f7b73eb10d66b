import type { ChatRunTool } from './run.ts';

export type ToolKind =
  | 'command'
  | 'download'
  | 'image'
  | 'file-edit'
  | 'file-create'
  | 'file-search'
  | 'file-read'
  | 'web'
  | 'general';

export interface ToolPresentation {
  kind: ToolKind;
  label: string;
  /** The argument that says most about the call. */
  primary?: { label: string; value: unknown };
  additionalInput?: unknown;
}

export interface ToolPreview {
  text: string;
  truncated: boolean;
}

export declare function classifyTool(name: string): { kind: ToolKind; label: string };
export declare function getToolPresentation(
  tool: Pick<ChatRunTool, 'name' | 'displayName' | 'input'>,
): ToolPresentation;
export declare function formatToolPreview(value: unknown): ToolPreview;

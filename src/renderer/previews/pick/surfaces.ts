import type { DockElementContextPayload } from '#shared/chat/elements';

export type DockSurfaceKind = DockElementContextPayload['surfaceKind'];

const EXTENSIONS: Record<DockSurfaceKind, string> = {
  docx: 'docx',
  markdown: 'md markdown',
  xlsx: 'xlsx xlsm',
  pptx: 'pptx pptm',
  pdf: 'pdf',
  code: 'txt log json csv yaml yml ts tsx js jsx py java go rs c cpp h sh html css',
};

/** The kind of surface on which a file's elements are picked. */
export function dockSurfaceKindForPath(path: string | undefined): DockSurfaceKind | undefined {
  if (!path) return undefined;
  const extension = path.slice(path.lastIndexOf('.') + 1).toLowerCase();
  return (Object.keys(EXTENSIONS) as DockSurfaceKind[]).find((kind) => EXTENSIONS[kind].split(' ').includes(extension));
}

/** A Word document that was converted is picked from as a PDF. */
export function resolveFileSurfaceKind<Kind extends DockSurfaceKind | undefined>(
  base: Kind,
  renderKind: string | undefined,
): Kind | 'pdf' {
  return base === 'docx' && renderKind === 'pdf' ? 'pdf' : base;
}

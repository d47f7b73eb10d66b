import { DOCK_SURFACE_KINDS, type DockElementContextPayload } from '#shared/chat/elements';
import { fileTypeOf } from '#shared/files/preview-kinds';

export type DockSurfaceKind = DockElementContextPayload['surfaceKind'];

/** The kind of surface on which a file's elements are picked. It has the name of the viewer. */
export function dockSurfaceKindForPath(path: string | undefined): DockSurfaceKind | undefined {
  const viewer = path && fileTypeOf(path).viewer;
  return DOCK_SURFACE_KINDS.find((kind) => kind === viewer);
}

/** A Word document that was converted is picked from as a PDF. */
export function resolveFileSurfaceKind<Kind extends DockSurfaceKind | undefined>(
  base: Kind,
  renderKind: string | undefined,
): Kind | 'pdf' {
  return base === 'docx' && renderKind === 'pdf' ? 'pdf' : base;
}

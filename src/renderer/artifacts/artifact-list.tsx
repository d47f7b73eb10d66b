/*
 * Shows the artifacts of a task or team as a collapsible section of rows. `ArtifactSection` merges
 * duplicates and passes the rest to `ArtifactList`, which gives each row its label and key. A row
 * looks for its local file at the moment of the click, then either calls `onOpen` or shows that
 * the file is gone. The section starts collapsed and opens by a click or through `openRequest`.
 */
import { ChevronDown } from 'lucide-react';
import { useEffect, useMemo, useRef, useState } from 'react';
import { isHttpUrl } from '#shared/files/preview-targets';
import { visibleText } from '#shared/lib/visible-text';
import { FileName } from '../ui/file-name.tsx';
import type { Point } from '../ui/menu.tsx';
import { artifactFileName } from './artifact-paths.ts';
import { artifactIdentityKey, dedupeDockArtifacts, type DockArtifact, dockArtifactDisplayName } from './artifacts.ts';
import { FILE_GONE, findLocalFile, showFileGone } from './file-actions.tsx';
import { FileMenu, menuPoint } from './file-menu.tsx';
import { FileTypeIcon } from './file-type-icon.tsx';
import styles from './artifact-list.module.css';

interface ArtifactListProps {
  artifacts: readonly DockArtifact[];
  hostPath?: string;
  conversationId?: string;
  onOpen(pathOrUrl: string): void;
}

export function ArtifactList({ artifacts, maxHeight, ...rest }: ArtifactListProps & { maxHeight?: number }) {
  return (
    <ul className={styles.list} style={{ maxHeight }}>
      {artifacts.map((artifact) => {
        // Needs the whole list, because a name that occurs more than once gets a longer label.
        const label = dockArtifactDisplayName(artifact, artifacts, rest.hostPath);
        // Falls back on the label, since several rows with an empty identity would otherwise share
        // one React key.
        const id = artifactIdentityKey(artifact) || label;
        return <ArtifactRow key={id} id={id} artifact={artifact} label={label} {...rest} />;
      })}
    </ul>
  );
}

interface ArtifactRowProps extends Omit<ArtifactListProps, 'artifacts'> {
  id: string;
  artifact: DockArtifact;
  label: string;
}

function ArtifactRow({ id, onOpen, ...file }: ArtifactRowProps) {
  const { artifact, label, hostPath } = file;
  // Known only after an attempt to open the file; a later attempt that succeeds clears it.
  const [isMissing, setMissing] = useState(false);
  const [menuAt, setMenuAt] = useState<Point>();

  async function open(): Promise<void> {
    // A cloud task's file whose copy was moved away is downloaded again.
    const path = isHttpUrl(artifact.path)
      ? artifact.path
      : ((await findLocalFile(artifact, hostPath)) ?? artifact.sourceUrl);
    // `path` is undefined when the local file is not found and there is no `sourceUrl`. An HTTP
    // URL is passed on without a check, so its row is never marked as missing.
    setMissing(!path);
    if (path) onOpen(path);
    else showFileGone();
  }

  return (
    <li>
      <button
        type="button"
        className={styles.row}
        title={visibleText(isMissing ? `${artifact.path}（${FILE_GONE}）` : artifact.path)}
        data-missing={isMissing}
        data-testid={`dock-artifact-${id}`}
        onClick={() => void open()}
        onContextMenu={(event) => setMenuAt(menuPoint(event))}
      >
        <FileTypeIcon name={artifactFileName(artifact.path)} />
        <FileName name={label} />
      </button>
      {menuAt && <FileMenu at={menuAt} {...file} onClose={() => setMenuAt(undefined)} />}
    </li>
  );
}

interface ArtifactSectionProps extends ArtifactListProps {
  /** Each change to a value other than 0 opens the section and scrolls to it. */
  openRequest?: number;
  variant?: 'task' | 'team';
}

export function ArtifactSection({ artifacts, openRequest = 0, variant = 'task', ...list }: ArtifactSectionProps) {
  // The count in the heading and the check for an empty section use the merged list, so two copies
  // of one file count once.
  const shown = useMemo(() => dedupeDockArtifacts(artifacts), [artifacts]);
  const [isOpen, setOpen] = useState(false);
  const [seenRequest, setSeenRequest] = useState(0);
  const root = useRef<HTMLElement>(null);
  // Setting state during rendering makes React render again at once, and storing the request is
  // what ends the repetition. Since just a change counts, the user can collapse the section while
  // `openRequest` stays at 3; a change to 4 opens it again.
  if (openRequest !== seenRequest) {
    setSeenRequest(openRequest);
    if (openRequest !== 0) setOpen(true);
  }

  useEffect(() => {
    if (openRequest === 0) return undefined;
    // `nearest` leaves the scroll position alone if the section is already in view. The cleanup
    // drops a scroll that is still pending when the request changes or the section unmounts, and
    // `root` is null while there are no artifacts.
    const timer = setTimeout(() => root.current?.scrollIntoView({ block: 'nearest' }));
    return () => clearTimeout(timer);
  }, [openRequest]);

  // Has to stay below the hooks, which React needs in the same order on each render.
  if (shown.length === 0) return null;
  return (
    <section ref={root} data-testid={`chat-${variant}-panel-artifacts`}>
      <button
        type="button"
        className={styles.toggle}
        aria-expanded={isOpen}
        data-testid={`chat-${variant}-panel-artifacts-toggle`}
        onClick={() => setOpen(!isOpen)}
      >
        {`产物（${shown.length}）`}
        <ChevronDown />
      </button>
      {isOpen && <ArtifactList artifacts={shown} maxHeight={180} {...list} />}
    </section>
  );
}

import { useState } from 'react';
import type { DockPaneProps } from '../../dock/index.ts';
import { PickableSlides } from '../slides/pickable-slides.tsx';
import { PresentationLoader } from '../slides/view/presentation-loader.tsx';
import { ViewerBoundary } from '../viewers.tsx';
import { DocumentStatus, useTabDocument } from './document-frame.tsx';

export function PptxPane(props: DockPaneProps) {
  const tab = useTabDocument(props);
  const [number, setNumber] = useState(1);
  if (tab.file?.kind !== 'office') return <DocumentStatus tab={tab} />;
  return (
    <ViewerBoundary content={tab.file}>
      <PresentationLoader buffer={tab.file.buffer}>
        {(doc) => <PickableSlides doc={doc} tab={tab} number={number} onNumberChange={setNumber} />}
      </PresentationLoader>
    </ViewerBoundary>
  );
}

import { useEffect, useState } from 'react';
import { OmittedNotice } from '../omitted-notice.tsx';
import { dispatchDockElementAdd } from '../pick/dom-element-pick.ts';
import { PickElementButton } from '../pick/pick-buttons.tsx';
import { type SlideElement, slideElementKey } from './document/page-elements.ts';
import type { PptxDocument } from './document/pptx-document.ts';
import { serializeElementSemantic } from './document/semantic.ts';
import { keepFocusOnHost, navigateByKey, slideNavigation, SlidePager } from './view/navigation.tsx';
import { PptxSlideView } from './view/slide-view.tsx';
import { PptxThumbnail } from './view/thumbnail.tsx';
import { useStageZoom } from './view/use-stage-zoom.tsx';

const LABEL_LENGTH = 120;

interface PickableSlidesProps {
  doc: PptxDocument;
  tab: { tabId: string; path?: string; reloadToken: number; active: boolean };
  /** The slide's number. The parent keeps it, so that it survives a reload. */
  number: number;
  onNumberChange(number: number): void;
}

/** Slides on which the user can pick a shape, picture or table cell for the conversation. */
export function PickableSlides({ doc, tab, number, onNumberChange }: PickableSlidesProps) {
  const [picking, setPicking] = useState(false);
  const { stageRef, scale, zoomControls } = useStageZoom(doc.pageSize);
  const navigation = slideNavigation(number, doc.pageCount, onNumberChange);
  const pageIndex = navigation.current - 1;

  useEffect(() => () => setPicking(false), [tab.active]);

  function pick(element: SlideElement): void {
    const docVersion = tab.reloadToken + 1;
    dispatchDockElementAdd({
      surfaceKind: 'pptx',
      tabId: tab.tabId,
      ref: `docv${docVersion}:s${navigation.current}:${slideElementKey(element)}`,
      capturedAt: Date.now(),
      source: tab.path,
      label: (element.text || element.nodeName || element.nodeType).replace(/\s+/g, ' ').slice(0, LABEL_LENGTH),
      text: serializeElementSemantic(element, doc.getElementExtras(element)),
      docVersion,
      fields: { 页: navigation.current, 类型: element.nodeType },
    });
    setPicking(false);
  }

  return (
    <div
      className="zarn-pptx-host"
      role="group"
      aria-label="演示文稿"
      tabIndex={0}
      onKeyDown={(event) => (event.key === 'Escape' ? setPicking(false) : navigateByKey(event, navigation))}
    >
      <div className="zarn-pptx-body">
        <div className="zarn-pptx-thumbs" role="presentation" onMouseDown={keepFocusOnHost}>
          {Array.from({ length: doc.pageCount }, (_, index) => (
            <PptxThumbnail
              key={index}
              doc={doc}
              pageIndex={index}
              reloadKey={tab.reloadToken}
              selected={index === pageIndex}
              onSelect={() => navigation.goTo(index + 1)}
            />
          ))}
        </div>
        <div className="zarn-pptx-main">
          <OmittedNotice names={doc.omitted} />
          <div ref={stageRef} className="zarn-pptx-stage">
            <div className="zarn-pptx-content">
              <PptxSlideView
                doc={doc}
                pageIndex={pageIndex}
                scale={scale}
                reloadKey={tab.reloadToken}
                pickMode={picking}
                onPick={pick}
                onGoToPage={(index) => navigation.goTo(index + 1)}
              />
            </div>
          </div>
          <div className="zarn-pptx-footer" role="presentation" onMouseDown={keepFocusOnHost}>
            <SlidePager {...navigation} />
            {zoomControls}
            <PickElementButton enabled picking={picking} onClick={() => setPicking(!picking)} />
          </div>
        </div>
      </div>
    </div>
  );
}

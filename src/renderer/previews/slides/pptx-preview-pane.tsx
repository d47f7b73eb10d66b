/*
 * Lays out a presentation as a column of thumbnails beside one scaled slide, with a pager, zoom
 * buttons and a button that starts the slideshow. A single slide number held in state drives the
 * thumbnails, the stage and the show. Clicks, keys and slide links change it through the same
 * navigation object, so all views stay on the same slide. A caller can also receive an API that
 * maps a DOM element to the shape under it.
 */
import { Play } from 'lucide-react';
import { useEffect, useEffectEvent, useState } from 'react';
import { IconButton } from '../../ui/icon-button.tsx';
import { OmittedNotice } from '../omitted-notice.tsx';
import type { PptxDocument } from './document/pptx-document.ts';
import { keepFocusOnHost, navigateByKey, slideNavigation, SlidePager } from './view/navigation.tsx';
import { PresentationLoader } from './view/presentation-loader.tsx';
import { type PptxShapeInfo, resolveShapeInfo } from './view/shape-info.ts';
import { PptxSlideView } from './view/slide-view.tsx';
import { Slideshow } from './view/slideshow.tsx';
import { fitThumbnails, useThumbColumn } from './view/thumb-column.ts';
import { PptxThumbnail } from './view/thumbnail.tsx';
import { useStageZoom } from './view/use-stage-zoom.tsx';

export interface PptxShapeApi {
  /**
   * Gives undefined if the element is outside a drawn slide or in a thumbnail, or if no shape lies
   * under its centre.
   */
  resolveShapeInfo(element: Element): PptxShapeInfo | undefined;
}

interface ShapeApiProps {
  onPptxShapeApi?(api: PptxShapeApi): void;
}

/** Shows a presentation read-only, with thumbnails and a slideshow. */
export function PptxPreviewPane({ buffer, onPptxShapeApi }: { buffer: ArrayBuffer } & ShapeApiProps) {
  return (
    <PresentationLoader buffer={buffer}>
      {(doc) => <Slides doc={doc} onPptxShapeApi={onPptxShapeApi} />}
    </PresentationLoader>
  );
}

/**
 * Needs at least one page, which the loader ensures. With a count of 0 the navigation would still
 * name slide 1.
 */
function Slides({ doc, onPptxShapeApi }: { doc: PptxDocument } & ShapeApiProps) {
  // The slide asked for, counted from 1. Read navigation.current instead, which is clamped to the
  // page count.
  const [number, setNumber] = useState(1);
  const [isPlaying, setPlaying] = useState(false);
  const column = useThumbColumn();
  const { stageRef, scale, zoomControls } = useStageZoom(doc.pageSize);
  // Hidden slides are passed over only during the show. If slide 3 is hidden, the one after slide
  // 2 is slide 4 while playing, but slide 3 in the pane.
  const isSkipped = (index: number) => isPlaying && doc.isHidden(index);
  const navigation = slideNavigation(number, doc.pageCount, setNumber, isSkipped);
  // The document counts pages from 0. Code that starts from a page index must add the 1 back
  // before goTo, which ignores 0 as it ignores undefined.
  const pageIndex = navigation.current - 1;

  // An effect event reads the values of the latest render, so the API handed out at mount still
  // resolves against the slide shown now.
  const resolve = useEffectEvent((element: Element) => resolveShapeInfo(doc, pageIndex, element));
  const offerApi = useEffectEvent(() => onPptxShapeApi?.({ resolveShapeInfo: (element) => resolve(element) }));
  // With no dependencies this runs at mount only, so a callback passed in a later render is not
  // offered the API.
  useEffect(() => offerApi(), []);

  return (
    <div
      className="zarn-pptx-host"
      role="group"
      aria-label="演示文稿"
      tabIndex={0}
      data-reading
      onKeyDown={(event) => navigateByKey(event, navigation)}
    >
      <div className="zarn-pptx-body">
        <div
          className="zarn-pptx-thumbs"
          role="presentation"
          onMouseDown={keepFocusOnHost}
          style={{ width: column.width }}
        >
          {Array.from({ length: doc.pageCount }, (_, index) => (
            <PptxThumbnail
              key={index}
              doc={doc}
              pageIndex={index}
              width={fitThumbnails(column.width)}
              selected={index === pageIndex}
              onSelect={() => navigation.goTo(index + 1)}
            />
          ))}
        </div>
        <div
          className={`zarn-pptx-splitter ${column.isResizing ? 'zarn-pptx-splitter-active' : ''}`}
          {...column.splitter}
        />
        <div className="zarn-pptx-main">
          <OmittedNotice names={doc.omitted} />
          <div ref={stageRef} className="zarn-pptx-stage">
            <div className="zarn-pptx-content">
              <div className="zarn-pptx-mount">
                <PptxSlideView
                  doc={doc}
                  pageIndex={pageIndex}
                  scale={scale}
                  onGoToPage={(index) => navigation.goTo(index + 1)}
                />
              </div>
            </div>
          </div>
          <div className="zarn-pptx-footer" role="presentation" onMouseDown={keepFocusOnHost}>
            <SlidePager {...navigation} />
            {zoomControls}
            <IconButton icon={Play} label="放映" onClick={() => setPlaying(true)} />
          </div>
        </div>
      </div>
      {isPlaying && <Slideshow doc={doc} navigation={navigation} onClose={() => setPlaying(false)} />}
    </div>
  );
}

import { type CSSProperties, createContext, memo, type ReactNode, use, useMemo, useState } from 'react';
import { officeFontStack } from '#shared/files/office-fonts';
import { CANVAS_WIDTH, type EditorElement, type EditorSlide } from '#shared/slides/model';
import type { Navigate } from '../../../previews/slides/document/pptx-document.ts';
import { heightOf, holdsText } from '../model/elements.ts';
import { growsWithText } from '../text/layout.ts';
import { TextView } from '../text/text-area.tsx';
import type { DeckDrawings } from './deck-drawings.ts';
import { Drawing } from './drawing.tsx';
import styles from './drawing.module.css';

const FONT_FAMILY = officeFontStack();
const SlideIndex = createContext(0);
const PLACE = { left: 0, top: 0, rotate: 0, sourceId: '', src: '' };

export function boxStyle(element: EditorElement): CSSProperties {
  const { left, top, width, rotate = 0 } = element;
  const height = growsWithText(element) ? undefined : heightOf(element);
  return { position: 'absolute', left, top, width, height, transform: `rotate(${rotate}deg)` };
}

interface ElementContentProps {
  element: EditorElement;
  drawings: DeckDrawings;
  /** Stretches the last drawing, since drawing a chart anew would take longer than a frame. */
  isResizing?: boolean;
  /** Shown instead of the element's text. */
  textEditor?: ReactNode;
  /** Called for a click on a link. Without it, the drawing takes no clicks. */
  onNavigate?: Navigate;
}

export function ElementContent({ element, drawings, isResizing, textEditor, onNavigate }: ElementContentProps) {
  const slideIndex = use(SlideIndex);
  const [drawn, setDrawn] = useState(element);
  if (drawn !== element && !isResizing) setDrawn(element);
  const origin = drawings.origins.get(element.id);
  const hidesText = Boolean(textEditor);
  const drawsOwnText = useMemo(() => !origin?.holdsText(), [origin]);
  const hasPageNumber = useMemo(() => origin?.hasPageNumber(), [origin]);
  const look = { ...drawn, ...PLACE, ...(hidesText && { content: '', text: undefined }) };
  const stretch = (now: number, then: number) => drawings.scale * (then > 0 ? now / then : 1);
  return (
    <>
      {origin || element.type === 'image' ? (
        <Drawing
          version={JSON.stringify([look, hasPageNumber && slideIndex])}
          draw={() =>
            origin ? origin.draw(drawn, { hidesText, slideIndex, onNavigate }) : drawings.drawAddedPicture(drawn)
          }
          transform={`scale(${stretch(element.width, drawn.width)}, ${stretch(heightOf(element), heightOf(drawn))})`}
          isLive={!!onNavigate}
        />
      ) : (
        <div className={styles.element} style={{ inset: 0, background: element.fill }} />
      )}
      {textEditor || (drawsOwnText && holdsText(element) && <TextView element={element} original={origin?.element} />)}
    </>
  );
}

interface SlideFrameProps {
  slide: EditorSlide;
  slideIndex: number;
  drawings: DeckDrawings;
  ratio: number;
  /** Pixels per canvas unit. */
  scale: number;
  onNavigate?: Navigate;
}

/** The slide's backdrop. Its children are placed in canvas units. */
export function SlideFrame(props: SlideFrameProps & { children: ReactNode }) {
  const { slide, slideIndex, drawings, ratio, scale, onNavigate, children } = props;
  const { sourceId, background } = slide;
  const backdrop = useMemo(() => ({ sourceId, background }), [sourceId, background]);
  const size = { width: CANVAS_WIDTH, height: CANVAS_WIDTH * ratio };
  return (
    <div className={styles.slide} style={{ ...size, transform: `scale(${scale})`, fontFamily: FONT_FAMILY }}>
      <Drawing
        version={backdrop}
        draw={() => drawings.drawBackdrop(backdrop, { slideIndex, onNavigate })}
        transform={`scale(${drawings.scale})`}
        isLive={!!onNavigate}
      />
      <SlideIndex value={slideIndex}>{children}</SlideIndex>
    </div>
  );
}

const StillElement = memo(function StillElement(props: ElementContentProps) {
  return (
    <div className={styles.still} style={boxStyle(props.element)} data-element-id={props.element.id}>
      <ElementContent {...props} />
    </div>
  );
});

/** A slide that can't be edited, for thumbnails and the slide show. */
export const SlideView = memo(function SlideView(props: SlideFrameProps) {
  return (
    <SlideFrame {...props}>
      {props.slide.elements.map((element) => (
        <StillElement key={element.id} element={element} drawings={props.drawings} onNavigate={props.onNavigate} />
      ))}
    </SlideFrame>
  );
});

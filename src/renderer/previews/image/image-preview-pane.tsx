import { type PointerEvent, useEffect, useEffectEvent, useRef, useState } from 'react';
import { pageZoom } from '../../ui/page-zoom.ts';
import { type Size, useElementSize } from '../use-element-size.ts';
import { ZoomButtons } from '../zoom-buttons.tsx';
import {
  canPan,
  clampImageOffset,
  FITTED,
  fittedSize,
  type ImageView,
  MAX_IMAGE_ZOOM,
  MIN_IMAGE_ZOOM,
  wheelZoomScale,
  zoomAtPoint,
} from './image-view.ts';
import { viewBoxSize } from './view-box-size.ts';
import viewer from '../viewer.module.css';
import styles from './image-preview-pane.module.css';

const BUTTON_ZOOM_FACTOR = 1.25;
/** For a vector image that declares no size. */
const DEFAULT_SIDE_PX = 300;

interface ImagePreviewPaneProps {
  src: string;
  alt: string;
  /** The size of the file's picture, if `src` has another one. */
  size?: Size;
  onError(): void;
}

/** Zooms about the pointer with the wheel and pans by dragging. */
export function ImagePreviewPane({ src, alt, size, onError }: ImagePreviewPaneProps) {
  const viewportRef = useRef<HTMLDivElement>(null);
  const drag = useRef<{ pointerId: number; x: number; y: number; start: ImageView }>(undefined);
  const viewport = useElementSize(viewportRef);
  const [natural, setNatural] = useState<Size>();
  const [wanted, setView] = useState(FITTED);
  const base = natural ? fittedSize(natural, viewport) : { width: 0, height: 0 };
  const contain = (next: ImageView) => clampImageOffset(next, base, viewport);
  const view = contain(wanted);
  const isPannable = viewport.width > 0 && viewport.height > 0 && canPan(view.zoom, base, viewport);

  const zoomWithWheel = useEffectEvent((event: WheelEvent) => {
    event.preventDefault();
    const { left, top, width, height } = viewportRef.current!.getBoundingClientRect();
    const point = {
      x: (event.clientX - left - width / 2) / pageZoom(),
      y: (event.clientY - top - height / 2) / pageZoom(),
    };
    setView((last) =>
      contain(zoomAtPoint(contain(last), wheelZoomScale(last.zoom, event.deltaY, event.deltaMode), point)),
    );
  });
  useEffect(() => {
    const element = viewportRef.current!;
    const listener = (event: WheelEvent) => zoomWithWheel(event);
    // React's wheel listeners are passive and can't stop the page from scrolling.
    element.addEventListener('wheel', listener, { passive: false });
    return () => element.removeEventListener('wheel', listener);
  }, []);

  function startDrag(event: PointerEvent): void {
    if (event.button !== 0 || !isPannable) return;
    event.preventDefault();
    event.currentTarget.setPointerCapture(event.pointerId);
    drag.current = { pointerId: event.pointerId, x: event.clientX, y: event.clientY, start: view };
  }

  function continueDrag(event: PointerEvent): void {
    if (drag.current?.pointerId !== event.pointerId) return;
    event.preventDefault();
    const { x, y, start } = drag.current;
    const offsetX = start.offsetX + (event.clientX - x) / pageZoom();
    const offsetY = start.offsetY + (event.clientY - y) / pageZoom();
    setView(contain({ zoom: view.zoom, offsetX, offsetY }));
  }

  return (
    <div className={viewer.viewer}>
      <div className={viewer.toolbar} role="toolbar" aria-label="图片预览">
        <ZoomButtons
          zoom={view.zoom}
          min={MIN_IMAGE_ZOOM}
          max={MAX_IMAGE_ZOOM}
          onStep={(step) => setView(zoomAtPoint(view, view.zoom * BUTTON_ZOOM_FACTOR ** step, { x: 0, y: 0 }))}
        />
        <button type="button" onClick={() => setView(FITTED)}>
          适合窗口
        </button>
        {natural && (
          <span className={viewer.detail}>
            {(size ?? natural).width} × {(size ?? natural).height}
          </span>
        )}
      </div>
      <div
        ref={viewportRef}
        className={`${styles.viewport} ${isPannable ? styles.pannable : ''}`}
        onPointerDown={startDrag}
        onPointerMove={continueDrag}
        onLostPointerCapture={() => (drag.current = undefined)}
      >
        <img
          src={src}
          alt={alt}
          draggable={false}
          style={{
            width: base.width * view.zoom,
            height: base.height * view.zoom,
            translate: `calc(${view.offsetX}px - 50%) calc(${view.offsetY}px - 50%)`,
          }}
          onLoad={({ currentTarget: { naturalWidth, naturalHeight } }) => {
            const drawn = viewBoxSize(src);
            // A small drawing stays as large as the browser makes it.
            const isLarger = drawn && drawn.width > naturalWidth;
            setNatural(
              isLarger ? drawn : { width: naturalWidth || DEFAULT_SIDE_PX, height: naturalHeight || DEFAULT_SIDE_PX },
            );
          }}
          onError={onError}
        />
      </div>
    </div>
  );
}

import { type CSSProperties, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import type { SheetShapes as Shapes } from '#shared/workbook/drawings/types';
import { drawSlide, openPptxModel } from '../../slides/document/pptx-document.ts';
import { useDerivedState } from '../../use-derived-state.ts';
import { drawingStyle } from './geometry.ts';
import type { GridModel } from './grid-cell.tsx';
import classes from './worksheet-grid.module.css';

type Model = Awaited<ReturnType<typeof openPptxModel>>;
type Shape = Model['model']['slides'][number]['nodes'][number];

interface SheetShapesProps extends Pick<GridModel, 'rowOffsets' | 'columnOffsets'> {
  shapes: Shapes;
  onFailure(): void;
}

/** Text boxes and the like. They came as a slide without positions, and get those of their cells. */
export function SheetShapes({ shapes, rowOffsets, columnOffsets, onFailure }: SheetShapesProps) {
  const [opened, setOpened] = useDerivedState<Model>(shapes);
  const reportFailure = useEffectEvent(onFailure);

  useEffect(() => {
    let isCurrent = true;
    openPptxModel(shapes.presentation.buffer)
      .then((result) => {
        result.renderer.materializeSlideNodes(result.model, result.model.slides[0]!);
        if (isCurrent) setOpened(result);
      })
      .catch((error: unknown) => {
        console.warn('[spreadsheet-preview] 形状无法显示', error);
        if (isCurrent) reportFailure();
      });
    return () => {
      isCurrent = false;
    };
  }, [shapes, setOpened]);

  return opened?.model.slides[0]!.nodes.map((shape, index) => {
    const anchor = shapes.anchors[Number(shape.source.attr('anchor'))]!;
    return <SheetShape key={index} {...{ opened, shape }} style={drawingStyle(anchor, rowOffsets, columnOffsets)} />;
  });
}

/** It is drawn once it is near the view, since a sheet may have hundreds. */
function SheetShape({ opened, shape, style }: { opened: Model; shape: Shape; style: CSSProperties }) {
  const ref = useRef<HTMLDivElement>(null);
  const [isNear, setNear] = useState(false);
  const { width, height } = style as { width: number; height: number };

  useEffect(() => {
    const observer = new IntersectionObserver(
      (entries) => {
        if (!entries.at(-1)!.isIntersecting) return;
        setNear(true);
        observer.disconnect();
      },
      { root: ref.current!.closest('[data-reading]'), rootMargin: '300px' },
    );
    observer.observe(ref.current!);
    return () => observer.disconnect();
  }, []);

  useLayoutEffect(() => {
    if (!isNear) return undefined;
    const drawing = drawShape(opened, shape, width, height);
    ref.current!.replaceChildren(drawing.element);
    return () => drawing.dispose();
  }, [isNear, opened, shape, width, height]);

  return <div ref={ref} className={classes.shape} style={style} />;
}

function drawShape({ renderer, model }: Model, shape: Shape, width: number, height: number) {
  // The cells give the place of a shape after it was turned, and the renderer turns it about its middle.
  const [w, h] = Math.round(shape.rotation / 90) % 2 ? [height, width] : [width, height];
  shape.size = { w, h };
  shape.position = { x: (width - w) / 2, y: (height - h) / 2 };
  return drawSlide(renderer, model, { ...model.slides[0]!, nodes: [shape] });
}

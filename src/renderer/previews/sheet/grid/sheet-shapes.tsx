import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import type { SheetShapes as Shapes } from '#shared/workbook/drawings/types';
import { drawSlide, openPptxModel } from '../../slides/document/pptx-document.ts';
import { drawingStyle } from './geometry.ts';
import type { GridModel } from './grid-cell.tsx';
import classes from './worksheet-grid.module.css';

type Model = Awaited<ReturnType<typeof openPptxModel>>;

interface SheetShapesProps extends Pick<GridModel, 'rowOffsets' | 'columnOffsets'> {
  shapes: Shapes;
}

/** Text boxes and the like. They came as a slide without positions, and get those of their cells. */
export function SheetShapes({ shapes, rowOffsets, columnOffsets }: SheetShapesProps) {
  const surfaceRef = useRef<HTMLDivElement>(null);
  const [opened, setOpened] = useState<Model>();

  useEffect(() => {
    let isCurrent = true;
    openPptxModel(shapes.presentation.buffer).then(
      (model) => isCurrent && setOpened(model),
      (error: unknown) => console.warn('[spreadsheet-preview] 形状无法显示', error),
    );
    return () => {
      isCurrent = false;
    };
  }, [shapes]);

  useLayoutEffect(() => {
    if (!opened) return undefined;
    const drawing = drawShapes(opened, { shapes, rowOffsets, columnOffsets });
    surfaceRef.current!.replaceChildren(drawing.element);
    return () => drawing.dispose();
  }, [opened, shapes, rowOffsets, columnOffsets]);

  return <div ref={surfaceRef} className={classes.shapes} />;
}

function drawShapes({ renderer, model }: Model, { shapes, rowOffsets, columnOffsets }: SheetShapesProps) {
  const slide = model.slides[0]!;
  renderer.materializeSlideNodes(model, slide);
  for (const node of slide.nodes) {
    const anchor = shapes.anchors[Number(node.source.attr('anchor'))]!;
    const { left, top, width, height } = drawingStyle(anchor, rowOffsets, columnOffsets);
    // The cells give the place of a shape after it was turned, and the renderer turns it about its middle.
    const [w, h] = Math.round(node.rotation / 90) % 2 ? [height, width] : [width, height];
    node.size = { w, h };
    node.position = { x: left + (width - w) / 2, y: top + (height - h) / 2 };
  }
  return drawSlide(renderer, model, slide);
}

import { Maximize } from 'lucide-react';
import { useRef, useState } from 'react';
import { IconButton } from '../../../ui/icon-button.tsx';
import { type Size, useElementSize } from '../../use-element-size.ts';
import { ZoomButtons } from '../../zoom-buttons.tsx';

/** The width of a slide at a zoom of 100%. */
export const DESIGN_WIDTH = 1280;
const MIN_SCALE = 0.15;
const MAX_SCALE = 2;
const STAGE_PADDING = 32;

/** The zoom at which the slide fits into the box, less the padding. */
export function fitZoom(page: Size, box: Size, padding: number): number {
  const contentHeight = (DESIGN_WIDTH * page.height) / page.width;
  return Math.min((box.width - padding) / DESIGN_WIDTH, (box.height - padding) / contentHeight);
}

const bound = (zoom: number) => Math.min(MAX_SCALE, Math.max(MIN_SCALE, zoom));

/** The slide fits the stage until the user zooms. `scale` applies to the slide's natural size. */
export function useStageZoom(page: Size) {
  const stageRef = useRef<HTMLDivElement>(null);
  const stage = useElementSize(stageRef);
  const [chosen, setChosen] = useState<number>();
  const zoom = bound(chosen ?? fitZoom(page, stage, STAGE_PADDING));
  const step = (direction: number) => setChosen(bound((Math.round(zoom * 10) + direction) / 10));
  const zoomControls = (
    <>
      <ZoomButtons zoom={zoom} min={MIN_SCALE} max={MAX_SCALE} onStep={step} />
      <IconButton icon={Maximize} label="适应窗口" disabled={!chosen} onClick={() => setChosen(undefined)} />
    </>
  );
  return { stageRef, scale: (zoom * DESIGN_WIDTH) / page.width, zoomControls };
}

import { SheetsSelectionsService } from '@univerjs/preset-sheets-core';
import { cutText } from '#shared/lib/cut-text';
import { announce } from '../../../ui/announce.ts';
import type { GridParts } from './create-grid.ts';

const SPOKEN_LENGTH = 200;

/** Says the selected cell while the user works in the grid, whose cells are a picture to screen readers. */
export function speakSelectedCell({ services, workbook }: GridParts, container: HTMLElement): void {
  let spoken = '';
  let silence = (): void => undefined;

  function speak(): void {
    const range = workbook.getActiveSheet().getSelection()?.getActiveRange();
    const isInGrid = container.querySelector('[data-u-comp="editor"]:focus') !== null;
    const text = range && isInGrid ? `${range.getA1Notation()} ${cutText(range.getDisplayValue(), SPOKEN_LENGTH)}` : '';
    if (text === spoken) return;
    spoken = text;
    silence();
    silence = text ? announce(text) : () => undefined;
  }

  // The interface's own event is silent for the first seconds.
  services.get(SheetsSelectionsService).selectionChanged$.subscribe(speak);
  container.addEventListener('focusin', speak);
  container.addEventListener('focusout', () => setTimeout(speak));
}

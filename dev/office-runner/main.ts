// Plays the script that has an office application edit a presentation: office-runner JOB_FILE
import { readFileSync, writeFileSync } from 'node:fs';
import { EditableArchive } from '#shared/files/editable-archive';
import { editAll } from '#shared/files/xml-text';
import type { PptEditOperation } from '#shared/slides/model';
import { listSlideEntries, readSlideSizeEmu } from '#shared/slides/patch/package';
import { patchShapeGeometry, shapeIdOf } from '#shared/slides/patch/shape';
import { patchSlideXml } from '#shared/slides/patch/slide-shapes';
import { patchTableCellTexts } from '#shared/slides/patch/table';

function editShape(slide: string, id: string, edit: (shape: string) => string | null): string | null {
  let isFound = false;
  const edited = editAll(slide, ['p:sp', 'p:graphicFrame'], ({ xml }) => {
    const shape = shapeIdOf(xml) === id && edit(xml);
    isFound ||= Boolean(shape);
    return shape || xml;
  });
  return isFound ? edited : null;
}

function applyTo(slide: string, operation: PptEditOperation, slideCx: number): string | null {
  const { sourceId } = operation;
  switch (operation.kind) {
    case 'text':
    case 'fill':
      return patchSlideXml(slide, new Map([[sourceId, operation]]), slideCx);
    case 'geometry':
      // Lets a test see the application fail.
      if (operation.left < 0) throw new Error('演示文稿无法保存');
      // Unlike the editor's own save, it can also move a member of a turned group.
      return editShape(slide, sourceId, (shape) => patchShapeGeometry(shape, operation, slideCx));
    case 'table-cell': {
      const { row, col, text } = operation;
      const texts = [{ row: row - 1, col: col - 1, text }];
      return editShape(slide, sourceId, (table) => patchTableCellTexts(table, texts));
    }
    default:
      throw new Error('不支持的改动类型');
  }
}

const job = JSON.parse(readFileSync(process.argv[2]!, 'utf8')) as {
  src: string;
  resultFile: string;
  operations: PptEditOperation[];
};
const report = (result: object) =>
  writeFileSync(job.resultFile, `\ufeff${JSON.stringify({ ...result, provider: 'powerpoint' })}`);

try {
  const archive = new EditableArchive(readFileSync(job.src));
  const slides = listSlideEntries(archive);
  for (const operation of job.operations) {
    const path = slides[operation.slideIndex]?.path ?? '';
    const edited = applyTo(archive.read(path) ?? '', operation, readSlideSizeEmu(archive)!.cx);
    if (!edited) throw new Error(`第 ${operation.slideIndex + 1} 页找不到要修改的元素`);
    archive.write(path, edited);
  }
  writeFileSync(job.src, archive.toBytes());
  report({ ok: true });
} catch (error) {
  report({ ok: false, error: (error as Error).message });
}

import { join } from 'node:path';
import { parseJson } from '@/common/daemon/json.pure';
import { type CanvasAnnotations, readAnnotationsFrom } from '@/common/design/annotations.pure';
import { placeInside, readBoardFile, removeBoardFile, writeBoardFile } from './board-files';

/** What is marked between the pages belongs to no single app, so it lies in the project's folder. */
const CANVAS_FILE = 'design/canvas.json';

/** Links whose pages aren't among `pageIds` are left out. */
export const readCanvas = (project: string, pageIds?: ReadonlySet<string>): CanvasAnnotations =>
  readAnnotationsFrom(parseJson(readBoardFile(join(project, CANVAS_FILE)) ?? ''), pageIds);

/** Stores marks that went through `readAnnotationsFrom`. Without any there is no file. */
export function writeCanvas(project: string, { links, notes, ink }: CanvasAnnotations) {
  const file = placeInside(project, CANVAS_FILE);
  const hasMarks = links.length + notes.length + ink.length > 0;
  if (hasMarks) writeBoardFile(project, file, { version: 1, links, notes, ink });
  else removeBoardFile(project, file);
  return { file, links: links.length, notes: notes.length, ink: ink.length };
}

/*
 * Turns a design file on disk into suggested colours and fonts. importFig reads the bytes, decodes
 * them and picks candidates; a file that can't be opened or decoded, or that yields nothing, gives
 * empty lists with a detail to show instead of an exception.
 */
import { readFile } from 'node:fs/promises';
import { basename } from 'node:path';
import type { FigImportResult } from '@/common/design/design-records';
import { extensionOf } from '@/common/files/extensions.pure';
import { messageOf } from '@/common/text/error-message.pure';
import { candidatesFrom } from './fig-colors.pure';
import { type FigDocument, readFigFile } from './fig-reader';

const READABLE_FIG: ReadonlySet<string> = new Set(['fig', 'jam', 'deck']);

export const isReadableDesignFile = (path: string) => READABLE_FIG.has(extensionOf(path));

/** Proposes colours and fonts of a design file. It changes nothing: only the owner knows which of them are the brand. */
export async function importFig(path: string): Promise<FigImportResult> {
  const file = basename(path);
  const nothing = (detail: string): FigImportResult => ({ file, colors: [], fonts: [], detail });
  let bytes: Buffer;
  try {
    bytes = await readFile(path);
  } catch {
    return nothing('That file could not be opened.');
  }
  let document: FigDocument;
  try {
    document = await readFigFile(bytes);
  } catch (error) {
    // The sentence below adds its own full stop, so one at the end of the error is cut. An empty
    // message gets a general phrase.
    const why = messageOf(error).replace(/\.$/, '') || 'no further detail';
    return nothing(
      `Brimlet could not read this design file. Figma's format is not public, so very new or unusual files sometimes cannot be opened — ${why}.`,
    );
  }
  const { colors, fonts } = candidatesFrom(document);
  if (colors.length + fonts.length === 0)
    return nothing('This file opened, but there were no solid colours or fonts to take from it.');
  // Only this result carries no detail.
  return { file, colors, fonts };
}

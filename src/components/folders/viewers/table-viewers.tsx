'use client';

import { useEffect, useMemo, useState } from 'react';
import { parseCsv } from '@/common/files/csv.pure';
import { messageOf } from '@/common/text/error-message.pure';
import { plural } from '@/common/text/title-case.pure';
import type { Sheet } from '@/src/components/files/preview-content';
import { SheetTable } from '@/src/components/files/sheet-table';
import type { CollabOpenFile } from '@/src/components/folders/collab-store';
import { ErrorNote, Select, Spinner } from '@/src/components/kit';
import { ViewerBar, type ViewerMode, ViewModeToggle } from './viewer-parts';

/**
 * Shows CSV text and the sheets of a workbook as tables, under a bar with the number of rows and a
 * switch to the raw view. CSV is parsed while rendering and kept until the content changes; a
 * workbook is decoded and parsed in an effect, again for each sheet that is chosen. Both end as
 * rows of strings, the first of which is taken for the header. `PreviewTable` adds row numbers and
 * missing column names before `SheetTable` draws them.
 */
export function CsvPreview({ file }: { file: CollabOpenFile }) {
  const [mode, setMode] = useState<ViewerMode>('table');
  const rows = useMemo(() => parseCsv(file.content), [file.content]);
  return (
    <div className="flex h-full flex-col">
      <ViewerBar about={rowCount(rows)}>
        <ViewModeToggle mode={mode} onChange={setMode} />
      </ViewerBar>
      <div className="min-h-0 flex-1 overflow-auto">
        {mode === 'table' ? (
          <PreviewTable rows={rows} />
        ) : (
          <pre className="whitespace-pre-wrap break-words p-4 font-mono text-xs">{file.content}</pre>
        )}
      </div>
    </div>
  );
}

/** More rows than anybody reads in a preview, and few enough to be drawn at once. */
const MOST_ROWS = 5_000;

/** A sheet of a workbook that was read as a data URL; the first one unless another is named. */
async function parseWorkbook(dataUrl: string, sheetName?: string): Promise<Sheet> {
  // What follows the first comma is the base64 part. Without a comma `indexOf` gives -1, so the
  // slice starts at 0 and takes the whole string.
  const packed = atob(dataUrl.slice(dataUrl.indexOf(',') + 1));
  // `atob` returns one character for each byte, with codes from 0 to 255, so the codes are the
  // bytes.
  const bytes = Uint8Array.from(packed, (sign) => sign.charCodeAt(0));
  // Imported on demand, so that the code for workbooks isn't loaded along with this module.
  const { openWorkbook } = await import('@/src/components/files/office-files');
  return openWorkbook(bytes, MOST_ROWS, sheetName);
}

export function SpreadsheetViewer({ file }: { file: CollabOpenFile }) {
  const [mode, setMode] = useState<ViewerMode>('table');
  // Undefined until a sheet is picked, which means the first one. The select shows the name of the
  // sheet that was read, so it changes only when the new one has arrived.
  const [wanted, setWanted] = useState<string>();
  const [sheet, setSheet] = useState<Sheet | null>(null);
  const [problem, setProblem] = useState<string | null>(null);
  useEffect(() => {
    let current = true;
    // Only the problem is cleared: the sheet before stays in view while the next one is read.
    setProblem(null);
    parseWorkbook(file.content, wanted).then(
      (read) => current && setSheet(read),
      (error) => {
        console.error('[SpreadsheetPreview] Failed to parse:', error);
        if (current) setProblem(messageOf(error));
      },
    );
    return () => {
      // A slow read may end after another sheet or content was asked for. Its result is then
      // dropped and can't replace the newer one; its error is still logged.
      current = false;
    };
  }, [file.content, wanted]);
  return (
    <div className="flex h-full flex-col">
      <ViewerBar about={sheet && rowCount(sheet.rows)}>
        {sheet && sheet.names.length > 1 ? (
          <Select
            aria-label="Sheet"
            className="h-7 w-40 min-w-0"
            value={sheet.name}
            onChange={setWanted}
            options={sheet.names.map((name) => ({ value: name, label: name }))}
          />
        ) : null}
        <ViewModeToggle mode={mode} onChange={setMode} />
      </ViewerBar>
      <div className="min-h-0 flex-1 overflow-auto">
        {problem ? (
          <ErrorNote reason={problem} className="m-4" />
        ) : mode === 'raw' ? (
          <p className="p-6 text-center text-muted-foreground">
            Raw binary data cannot be shown. Switch to Table view.
          </p>
        ) : sheet ? (
          <PreviewTable rows={sheet.rows} />
        ) : (
          <Spinner className="m-4" />
        )}
      </div>
    </div>
  );
}

/**
 * The header isn't counted: 11 rows are given as 10, and a header alone, or nothing, gives no
 * count.
 */
const rowCount = (rows: readonly unknown[]) => (rows.length > 1 ? plural(rows.length - 1, 'row') : null);

/** With the numbers of the rows, and a name for every column. */
function numbered(rows: readonly string[][]): string[][] {
  const [head = [], ...others] = rows;
  // Exports of banks begin with a line or two about the account, which have fewer cells than what follows.
  const columns = others.reduce((most, row) => Math.max(most, row.findLastIndex(Boolean) + 1), head.length);
  // `||` also fills header cells that are empty. A header of `Date` and an empty cell, above a row
  // whose third cell is its last with text, gives `Date`, `Col 2`, `Col 3`.
  const names = Array.from({ length: columns }, (_, column) => head[column] || `Col ${column + 1}`);
  // The width reaches to the last filled cell of the widest row, so the cut takes away only empty
  // cells. Shorter rows aren't filled up. Numbers start at 1 below the header, so they are one
  // less than the position in the file's rows.
  return [['#', ...names], ...others.map((row, index) => [String(index + 1), ...row.slice(0, columns)])];
}

function PreviewTable({ rows }: { rows: readonly string[][] }) {
  // Stands before the check for no rows because a hook may not follow an early return. Without
  // rows it yields a lone `#`, which isn't drawn.
  const shown = useMemo(() => numbered(rows), [rows]);
  if (rows.length === 0) return <p className="p-6 text-center text-muted-foreground">No data</p>;
  return <SheetTable rows={shown} />;
}

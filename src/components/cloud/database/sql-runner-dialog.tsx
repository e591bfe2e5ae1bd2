'use client';

import { Play } from 'lucide-react';
import { useState } from 'react';
import { to } from '@/common/daemon/routes';
import { resultColumns, rowsOf, type TableRow } from '@/src/components/cloud/table-schema.pure';
import { Button, Modal, Textarea } from '@/src/components/kit';
import { useWrite } from '@/src/components/records/use-write';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';
import { StoredValue } from './cell-text';
import { BLOCK, DataGrid, GridRow } from './data-grid';
import { DatabaseWriteNote } from './database-write-note';

/**
 * Typed text goes through run to the daemon, and the reply comes back as rows for Result. Button
 * and keyboard share run, so its checks hold for both.
 */
export function SqlRunnerDialog({ projectId, onClose }: { projectId: string; onClose: () => void }) {
  const call = useQuarnAction();
  const { busy, problem, write } = useWrite('Approval requested — approve the prompt, then run again.');
  const [typed, setTyped] = useState('');
  const [rows, setRows] = useState<TableRow[] | null>(null);
  // Trimmed for the check and for sending alike, so blanks alone count as no query. The field
  // keeps the text as it was typed.
  const query = typed.trim();
  const run = async () => {
    // The disabled button doesn't stop the keyboard shortcut, which calls run directly. Without
    // this check it could send an empty query or a second one during the first.
    if (!query || busy) return;
    // Removes the previous result first, so it can't be mistaken for that of the running or failed
    // query.
    setRows(null);
    const path = to('/projects/:projectId/db/query', { projectId });
    const done = await write(() => call({ path, method: 'POST', body: { query } }), 'Query failed.');
    // After a failure rows stays null and only the note is shown. An empty list is different: it
    // still renders Result.
    if (done) setRows(rowsOf(done.data));
  };
  return (
    <Modal title="SQL runner" width="wide" onClose={onClose}>
      <Textarea
        aria-label="SQL"
        spellCheck={false}
        placeholder="select * from users limit 10;"
        className="max-h-64 min-h-28 overflow-y-auto font-mono text-xs leading-5"
        value={typed}
        onChange={({ target }) => setTyped(target.value)}
        onKeyDown={(event) => {
          // Plain Enter stays a line break, since a query may span several lines.
          if (event.key !== 'Enter' || !(event.metaKey || event.ctrlKey)) return;
          event.preventDefault();
          void run();
        }}
      />
      <div className="mt-2 flex items-center gap-4">
        <p className="flex-1 text-faint text-xs">
          Runs against the project database. Be careful with writes.
        </p>
        <Button
          size="sm"
          aria-keyshortcuts="Control+Enter Meta+Enter"
          disabled={!query}
          onClick={run}
          loading={busy}
          icon={<Play aria-hidden="true" />}
        >
          Run
        </Button>
      </div>
      <div className="mt-3 text-sm" aria-live="polite">
        <DatabaseWriteNote projectId={projectId} busy={busy} problem={problem} />
        {rows ? <Result rows={rows} /> : null}
      </div>
    </Modal>
  );
}

/**
 * Tells three outcomes apart: no rows, rows without any columns, and rows that fill a grid.
 */
function Result({ rows }: { rows: readonly TableRow[] }) {
  const names = resultColumns(rows);
  // Tested before the names, so that an empty result isn't reported as 0 row(s) affected.
  if (rows.length === 0) return <p className="text-muted-foreground">Query ran. 0 rows returned.</p>;
  // Entries without a single column have nothing to show in a grid, so only their number is given.
  if (names.length === 0) return <p className="text-muted-foreground">{rows.length} row(s) affected.</p>;
  return (
    <DataGrid
      label="Result"
      className="max-h-[50vh]"
      total={rows.length}
      columns={names.map((name) => ({
        key: name,
        title: name,
        header: <span className="truncate text-muted-foreground">{name}</span>,
      }))}
      block={(from) =>
        rows.slice(from, from + BLOCK).map((row, at) => (
          <GridRow
            // biome-ignore lint/suspicious/noArrayIndexKey: a result never changes its order
            key={at}
            index={from + at}
            cells={names.map((name) => <StoredValue key={name} value={row[name]} mode="advanced" />)}
          />
        ))
      }
    />
  );
}

'use client';

import { ChevronDown, Database, Plus, SquareTerminal, TableProperties } from 'lucide-react';
import { useState } from 'react';
import { to } from '@/common/daemon/routes';
import { Database as DatabaseRecord, TableColumn, TableSummary } from '@/common/records/database';
import { listOf } from '@/common/records/schema';
import { type LineNotice, NoticeLine } from '@/src/components/apps/notice-line';
import {
  ownFirst,
  rowIdOf,
  type TableRow,
  type TableViewMode,
} from '@/src/components/cloud/table-schema.pure';
import {
  Button,
  ConfirmDialog,
  EmptyState,
  ErrorNote,
  Menu,
  MenuContent,
  MenuItem,
  MenuTrigger,
  Modal,
  RefreshButton,
  Spinner,
  useBusy,
  useChosen,
} from '@/src/components/kit';
import { toldChange } from '@/src/components/records/cloud-calls';
import { useWrite } from '@/src/components/records/use-write';
import { askDaemon } from '@/src/quarn-client/ask-daemon';
import { useQuarnAction, useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { CreateTableDialog } from './create-table-dialog';
import { DatabaseWriteNote } from './database-write-note';
import { RowEditorDialog } from './row-editor-dialog';
import { SchemaDialog } from './schema-dialog';
import { SqlRunnerDialog } from './sql-runner-dialog';
import { TableDataGrid } from './table-data-grid';
import { TableList } from './table-list';
import { RECOVERY, type RecoveryKey, useRecovery } from './use-recovery';
import { useReloadOn } from './use-reload-on';
import { useViewMode } from './view-mode-toggle';

/** The database that all apps of a project share. */
export function CloudDatabasePanel({ projectId, isAdvanced }: { projectId: string; isAdvanced?: boolean }) {
  // The tests run in this order: waiting, failed with nothing on hand, read but empty, and at last
  // the tables. The records only answer whether there is a database; Tables gets none of them and
  // reads by projectId alone.
  const databases = useQuarnFetch(to('/projects/:projectId/databases', { projectId }), {
    reads: listOf(DatabaseRecord),
  });
  if (databases.loading) return <Spinner label="Opening the database…" />;
  // An error takes the whole panel only while no list is on hand. With one from an earlier read,
  // the panel goes on and lets that list decide.
  if (databases.error && !databases.data)
    return <ErrorNote reason={databases.error.message} onRetry={databases.reload} />;
  // Only a list that was read and has no entry leads to the offer to create one. If data is
  // undefined, the comparison is false and Tables is shown instead.
  if (databases.data?.length === 0) return <NoDatabase projectId={projectId} onMade={databases.reload} />;
  return <Tables projectId={projectId} isAdvanced={isAdvanced} />;
}

/**
 * onMade is the panel's own reload. Nothing here switches the view: the list is read again, is no
 * longer empty, and the panel then renders Tables in place of this.
 */
function NoDatabase({ projectId, onMade }: { projectId: string; onMade: () => void }) {
  const [busy, create] = useBusy(async () => {
    const path = to('/projects/:projectId/databases', { projectId });
    const creating = askDaemon({ path, method: 'POST' });
    const { problem } = await toldChange(creating, { failed: 'The database couldn’t be created.' });
    // After a problem the list isn't read again, so this view stays and its button can be used for
    // another attempt.
    if (!problem) onMade();
  });
  return (
    <EmptyState
      icon={<Database />}
      title="No database yet"
      action={
        <Button size="sm" onClick={create} loading={busy}>
          Create database
        </Button>
      }
    >
      All apps of this project keep their data in one.
    </EmptyState>
  );
}

/**
 * One value instead of three flags, so no two of these dialogs can be open together. The deletion
 * dialog isn't among them, because it needs the name of a table and is held in marked.
 */
type Open = 'table' | 'sql' | 'password' | null;

/**
 * Holds what the list, the grid and the dialogs share: the chosen table, the view mode and the
 * count of changes. Children report through callbacks and never touch each other's state.
 */
function Tables({ projectId, isAdvanced }: { projectId: string; isAdvanced?: boolean }) {
  const { data, error, loading, reload } = useQuarnFetch(
    to('/projects/:projectId/db/tables', { projectId }),
    {
      reads: listOf(TableSummary),
    },
  );
  const [mode, toggle] = useViewMode(isAdvanced);
  // Name of the table whose deletion is being asked about, which need not be the one shown. null
  // means that no such question is open.
  const [marked, mark] = useState<string | null>(null);
  const [deletion, setDeletion] = useState<LineNotice | null>(null);
  const [open, setOpen] = useState<Open>(null);
  // The signal to read again. It goes to useReloadOn here for the list of tables, in OneTable for
  // the columns and in the grid for the rows. After a row is added it goes from 0 to 1, and all
  // three see the same new number. Only the fact that it differs matters, not its size.
  const [changes, setChanges] = useState(0);
  // Counts from the latest state and not from the rendered one, so two reports before the next
  // render raise it by two.
  const onChanged = () => setChanges((known) => known + 1);
  useReloadOn(changes, reload);
  // Recovery gets the same onChanged as the dialogs, so what it does to the database can refresh
  // the list, the columns and the rows as well.
  const { running, notice, recover } = useRecovery(projectId, onChanged);
  // Until the first read is there, this is an empty list, so the code below needs no separate case
  // for missing data.
  const tables = ownFirst(data ?? []);
  // The choice goes by name, not by object, since a new read brings new objects for the same
  // tables.
  const [shown, choose] = useChosen(tables, ({ table_name }) => table_name);
  // Undefined when there is no table to show. The view tests this before loading, so a repeated
  // read doesn't replace the tables on hand with a spinner.
  const table = shown?.table_name;
  const close = () => setOpen(null);
  return (
    <div className="flex h-full min-h-96 flex-col">
      <div className="flex flex-wrap items-center gap-2">
        {toggle}
        <Menu>
          <MenuTrigger asChild>
            <Button size="sm" variant="ghost" className="ml-auto" loading={running !== null}>
              Connection
              <ChevronDown aria-hidden="true" />
            </Button>
          </MenuTrigger>
          <MenuContent align="end">
            {(Object.keys(RECOVERY) as RecoveryKey[]).map((key) => (
              <MenuItem
                key={key}
                onSelect={() => (key === 'password' ? setOpen('password') : void recover(key))}
              >
                {RECOVERY[key].label}
              </MenuItem>
            ))}
          </MenuContent>
        </Menu>
        <Button size="sm" variant="outline" onClick={() => setOpen('sql')}>
          <SquareTerminal aria-hidden="true" />
          Run SQL
        </Button>
        <Button size="sm" onClick={() => setOpen('table')}>
          <Plus aria-hidden="true" />
          New table
        </Button>
      </div>
      <NoticeLine notice={notice} />
      <NoticeLine notice={deletion} />
      {error ? <ErrorNote className="mt-3" reason={error.message} onRetry={reload} /> : null}
      {table ? (
        <div className="mt-4 grid min-h-0 flex-1 grid-cols-[clamp(9rem,25%,15rem)_minmax(0,1fr)] gap-4">
          <TableList
            tables={tables}
            mode={mode}
            selected={table}
            onSelect={choose}
            onDelete={(name) => {
              // Takes away the message about the previous deletion, so it doesn't stand beside the
              // question about the next one.
              setDeletion(null);
              mark(name);
            }}
          />
          <OneTable
            key={table}
            projectId={projectId}
            table={table}
            mode={mode}
            changes={changes}
            onChanged={onChanged}
          />
        </div>
      ) : loading ? (
        <Spinner className="mt-4" label="Reading the tables…" />
      ) : data ? (
        <EmptyState icon={<Database />} title="No tables yet">
          Your apps make the tables they need. You can also make one here.
        </EmptyState>
      ) : null}

      {open === 'table' ? (
        <CreateTableDialog
          projectId={projectId}
          onClose={close}
          onDone={(name) => {
            // The new table is chosen by name before the list contains it; onChanged then has the
            // list read again. Closing comes last and touches only open.
            choose(name);
            onChanged();
            close();
          }}
        />
      ) : null}
      {open === 'sql' ? (
        <SqlRunnerDialog
          projectId={projectId}
          onClose={() => {
            // Whatever was run may have changed anything.
            onChanged();
            close();
          }}
        />
      ) : null}
      {open === 'password' ? (
        <ConfirmDialog
          title="Reset the database password?"
          description="This updates DATABASE_URL and redeploys the app. Your data is not affected, but anything using the old password must reconnect."
          action="Reset password"
          onClose={close}
          onConfirm={async () => {
            // Not awaited, so the confirmation is over at once and doesn't last as long as the
            // reset. Progress shows on the Connection button through running, the outcome in the
            // line below it through notice. The menu sends only this key through a dialog; the
            // others start directly.
            void recover('password');
            return null;
          }}
        />
      ) : null}
      {marked ? (
        <DeleteTableDialog
          projectId={projectId}
          table={marked}
          onClose={() => mark(null)}
          onDone={() => {
            // Closes the dialog, yet marked keeps the name for the rest of this callback, because
            // a setter changes the value only for the next render. The lines below rely on that.
            // With tables a and b and a shown, deleting a chooses b; if a was the only one, the
            // choice becomes null; deleting b leaves a shown.
            mark(null);
            // The list has it until it is read again.
            if (table === marked) choose(tables.find((one) => one !== shown)?.table_name ?? null);
            setDeletion({ tone: 'success', text: `Deleted table "${marked}" and its data.` });
            onChanged();
          }}
        />
      ) : null}
    </div>
  );
}

/**
 * Asks once more and then deletes. It doesn't close itself after success: onDone does, by clearing
 * marked in Tables.
 */
function DeleteTableDialog({
  projectId,
  table,
  onClose,
  onDone,
}: {
  projectId: string;
  table: string;
  onClose: () => void;
  onDone: () => void;
}) {
  const call = useQuarnAction();
  // The text tells the user to confirm again after approving, which works because the dialog stays
  // open unless the write went through.
  const { busy, problem, write } = useWrite(
    'Approve the table deletion in the conversation, then confirm it again.',
  );
  const remove = async () => {
    const path = to('/projects/:projectId/db/tables/:table', { projectId, table });
    // write gets a function, not a running request, so the request begins inside write. Only a
    // truthy result counts as deleted; otherwise problem is shown in the dialog and the button can
    // be pressed again.
    if (await write(() => call({ path, method: 'DELETE' }), 'Could not delete this table.')) onDone();
  };
  return (
    <Modal
      title={`Delete the table "${table}"?`}
      description="All its rows go with it, for every app of this project. This can’t be undone."
      width="narrow"
      busy={busy}
      onClose={onClose}
      action={
        <Button size="sm" variant="destructive" onClick={remove} loading={busy}>
          Delete table
        </Button>
      }
    >
      <DatabaseWriteNote projectId={projectId} busy={busy} problem={problem} />
    </Modal>
  );
}

/**
 * Mounted with the table's name as key, so another table starts with fresh state: no open editor,
 * no schema dialog, no added rows and no sort order of the previous one.
 */
function OneTable({
  projectId,
  table,
  mode,
  changes,
  onChanged,
}: {
  projectId: string;
  table: string;
  mode: TableViewMode;
  /** How often the database was changed from here. */
  changes: number;
  /**
   * The refresh button calls this too, so a refresh covers the list of tables as well as this one.
   */
  onChanged: () => void;
}) {
  // Nothing below works without the columns: the buttons stay disabled and the grid isn't mounted
  // until they are read. Columns on hand win over an error, so a failed repeat leaves the grid in
  // place.
  const {
    data: columns,
    error,
    refreshing,
    reload,
  } = useQuarnFetch(to('/projects/:projectId/db/tables/:table/columns', { projectId, table }), {
    reads: listOf(TableColumn),
  });
  useReloadOn(changes, reload);
  // null keeps the editor closed, 'new' opens it empty, and a row opens it with that row's values.
  const [edited, edit] = useState<TableRow | 'new' | null>(null);
  // Counts new rows apart from changes, since edits and deletions raise only the latter. The grid
  // gets both.
  const [added, setAdded] = useState(0);
  const [showsSchema, showSchema] = useState(false);
  const remove = async (row: TableRow) => {
    const id = rowIdOf(row);
    // The path names the row by its id, so without one there is no request to send.
    if (id === undefined) return;
    const path = to('/projects/:projectId/db/tables/:table/record/:row', { projectId, table, row: id });
    const words = { done: 'Row deleted.', failed: 'Failed to delete row.' };
    const { problem } = await toldChange(askDaemon({ path, method: 'DELETE' }), words);
    // Only a deletion that went through is reported; after a problem the rows stay as they were
    // read.
    if (!problem) onChanged();
  };
  return (
    <section aria-label={table} className="flex min-h-0 flex-col">
      <header className="mb-2 flex items-center gap-1.5">
        <h3 className="mr-auto truncate font-semibold text-base">{table}</h3>
        <RefreshButton refreshing={refreshing} onClick={onChanged} />
        <Button size="sm" variant="ghost" disabled={!columns} onClick={() => showSchema(true)}>
          <TableProperties aria-hidden="true" />
          Schema
        </Button>
        <Button size="sm" variant="outline" disabled={!columns} onClick={() => edit('new')}>
          <Plus aria-hidden="true" />
          Add row
        </Button>
      </header>
      {columns ? (
        <TableDataGrid
          projectId={projectId}
          table={table}
          columns={columns}
          mode={mode}
          changes={changes}
          added={added}
          onEdit={edit}
          onDelete={remove}
        />
      ) : error ? (
        <ErrorNote reason={error.message} onRetry={reload} />
      ) : (
        <Spinner label="Reading the columns…" />
      )}
      {columns && edited ? (
        <RowEditorDialog
          projectId={projectId}
          table={table}
          columns={columns}
          mode={mode}
          existing={edited === 'new' ? null : edited}
          onClose={() => edit(null)}
          onDone={() => {
            // Raised before onChanged, and only for a new row, so the grid can tell an addition
            // from an edit. The editor calls onDone before onClose.
            if (edited === 'new') setAdded((known) => known + 1);
            onChanged();
          }}
        />
      ) : null}
      {columns && showsSchema ? (
        <SchemaDialog table={table} columns={columns} onClose={() => showSchema(false)} />
      ) : null}
    </section>
  );
}

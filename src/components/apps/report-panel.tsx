'use client';

import { ChartColumn, ChartNoAxesColumn, Download, Table2, TriangleAlert } from 'lucide-react';
import { useState } from 'react';
import { toast } from 'sonner';
import type { ReportDetail } from '@/common/apps/reports';
import { to } from '@/common/daemon/routes';
import { writtenAgo } from '@/common/text/relative-time.pure';
import { saveAsFile } from '@/src/components/common/open-links';
import {
  Button,
  cn,
  EmptyState,
  ErrorNote,
  PanelCaption,
  SegmentedTabs,
  Select,
  Spinner,
} from '@/src/components/kit';
import { useQuarnAction, useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { barsOf, countLine, exportName, formatCell } from './report-chart.pure';
import { LOOKS_AGAIN } from './written-files';

type View = 'chart' | 'rows';
/**
 * The const assertion keeps the values literal, so that they match View when SegmentedTabs passes
 * one to setView.
 */
const VIEWS = [
  { value: 'chart', label: 'Chart', icon: <ChartColumn aria-hidden="true" /> },
  { value: 'rows', label: 'Raw rows', icon: <Table2 aria-hidden="true" /> },
] as const;

/** The figures behind an app's work, to read before it is accepted. */
export function ReportPanel({ appId }: { appId: string | null | undefined }) {
  // Without an appId the path is falsy. The hook is called all the same, since React needs the
  // same hooks in the same order on each render. Its error and reload stay together in listing,
  // apart from those of the single report below.
  const {
    data: list,
    loading,
    ...listing
  } = useQuarnFetch(appId && to('/apps/:appId/reports', { appId }), LOOKS_AGAIN);
  // Null until the reader picks a report, and until then the first in the list is shown.
  const [chosen, setChosen] = useState<string | null>(null);
  const [view, setView] = useState<View>('chart');
  const known = list?.reports ?? [];
  // Looked up in the list on each render, so if the chosen report is gone after a refresh, the
  // first one takes its place. It is undefined while the list is unread or empty.
  const shown = known.find(({ id }) => id === chosen) ?? known[0];
  // The second request depends on the first: its path stays null until the list has named a
  // report.
  const names = appId && shown ? { appId, reportId: shown.id } : null;
  const { data, error, reload } = useQuarnFetch(
    names && to('/apps/:appId/reports/:reportId', names),
    LOOKS_AGAIN,
  );
  // The report before stays until the next one is there.
  const [last, setLast] = useState<ReportDetail | null>(null);
  // Setting state while rendering makes React run this component again at once, before its
  // children. The comparison ends that loop: on the next run last is the same object as data.
  if (data && data !== last) setLast(data);
  // Fresh data wins, even beside an error. Without data, the earlier report fills the gap while
  // the next one is read, but an error clears it so that the ErrorNote below can show.
  const report = data ?? (error ? null : last);

  if (loading) return <Spinner label="Looking for reports…" />;
  // A failed refresh doesn't hide a list that was already read; the error takes over only when
  // there is none.
  if (!list && listing.error) return <ErrorNote reason={listing.error.message} onRetry={listing.reload} />;
  if (!shown) {
    // The title already says that there are no reports, so the same opening is cut from the note.
    // Backticks go too, since the text is shown plain and they would appear as characters.
    return (
      <EmptyState icon={<ChartNoAxesColumn />} title="No reports yet.">
        {list?.note?.replace(/^No reports yet\. /, '').replaceAll('`', '') ??
          'A step that analyses data writes one into this app’s reports folder.'}
      </EmptyState>
    );
  }
  // The picker needs at least two reports. Export is tied to data, not to report: while an earlier
  // report fills the gap there is no button, so nobody saves the old one believing it is the new
  // choice.
  return (
    <div className="space-y-4">
      <div className="flex flex-wrap items-center gap-2">
        {known.length > 1 ? (
          <Select
            aria-label="Report"
            className="w-56"
            value={shown.id}
            onChange={setChosen}
            options={known.map(({ id, title }) => ({ value: id, label: title }))}
          />
        ) : null}
        <SegmentedTabs size="sm" label="View" value={view} onChange={setView} options={VIEWS} />
        {data ? <ExportButton report={data} /> : null}
      </div>
      {report ? (
        <ReportBody report={report} view={view} />
      ) : error ? (
        <ErrorNote reason={error.message || 'No report was produced for this task.'} onRetry={reload} />
      ) : (
        <Spinner label="Reading the report…" />
      )}
    </div>
  );
}

/** The file has every row, also those that are too many to show. */
function ExportButton({ report }: { report: ReportDetail }) {
  const call = useQuarnAction();
  const save = async () => {
    // Both ids come from the report on screen, not from the panel's state, so the saved file
    // belongs to what is being read.
    const { appId, id: reportId } = report;
    const reply = await call({ path: to('/apps/:appId/reports/:reportId/csv', { appId, reportId }) });
    // Ends here on failure, so that no file is saved from a failed reply.
    if (!reply.ok) return toast.error(reply.error.message || 'The report couldn’t be exported. Try again.');
    // The reply's text is saved as it came; a reply without data makes an empty file, not one that
    // says "null".
    saveAsFile(new Blob([String(reply.data ?? '')], { type: 'text/csv;charset=utf-8' }), exportName(report));
  };
  return (
    <Button variant="outline" size="sm" className="ml-auto" onClick={save}>
      <Download aria-hidden="true" />
      Export
    </Button>
  );
}

function ReportBody({ report, view }: { report: ReportDetail; view: View }) {
  const { title, description, notes, source, generatedAt } = report;
  // Empty parts are dropped before joining, so a report without a source shows just its age, with
  // no stray dot before it.
  const caption = [source, writtenAgo(generatedAt)].filter(Boolean).join(' · ');
  // Notes stand above both views, so a warning about the figures stays visible when the reader
  // switches. Each note's text is its React key, so notes in one report must differ.
  return (
    <article className="space-y-3">
      <header>
        <h3 className="font-medium text-base">{title}</h3>
        {description ? <p className="text-muted-foreground text-sm">{description}</p> : null}
      </header>
      {notes.map((note) => (
        <p
          key={note}
          className="flex items-start gap-2 rounded-md bg-(--bm-warning-dot)/10 px-3 py-2 text-sm text-warning"
        >
          <TriangleAlert aria-hidden="true" className="mt-0.5 size-4 shrink-0" />
          {note}
        </p>
      ))}
      {view === 'rows' ? <Rows {...report} /> : <Chart {...report} />}
      {caption ? <PanelCaption>{caption}</PanelCaption> : null}
    </article>
  );
}

function Chart(report: ReportDetail) {
  const { chart, columns } = report;
  // Why there is nothing to show stands above.
  if (columns.length === 0) return null;
  // Undefined when the report has no chart or its valueKey names no column; both cases end in the
  // sentence below. Otherwise this column also supplies the unit for each figure.
  const measured = columns.find(({ key }) => key === chart?.valueKey);
  if (!measured) {
    return (
      <p className="text-muted-foreground text-sm">
        This report is a table — there is no single number in it to chart.
      </p>
    );
  }
  const bars = barsOf(report);
  // The list items use "contents", which lets their three spans sit directly in the list's grid,
  // so labels, bars and figures line up across rows. A null fraction draws a dashed outline, while
  // 0 draws a filled track with a bar of no width. A value of 3 beside a top of 8 gives 0.375,
  // drawn 38% wide. The bars are hidden from screen readers, which get the figure or "no figure"
  // as text.
  return (
    <div className="space-y-2">
      <p className="text-muted-foreground text-xs">{countLine(bars)}</p>
      <ul className="grid grid-cols-[minmax(4rem,max-content)_minmax(4rem,1fr)_max-content] items-center gap-x-3 gap-y-1.5 text-sm">
        {bars.map(({ label, value, fraction }, i) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a row is its place in the report
          <li key={i} className="contents">
            <span className="max-w-40 truncate" title={label}>
              {label}
            </span>
            <span
              aria-hidden="true"
              className={cn(
                'h-3.5 overflow-hidden rounded-sm',
                fraction === null ? 'border border-input border-dashed' : 'bg-muted',
              )}
            >
              {fraction === null ? null : (
                <span
                  className="block h-full rounded-sm bg-primary"
                  style={{ width: `${Math.round(fraction * 100)}%` }}
                />
              )}
            </span>
            {value === null ? (
              <span className="text-right text-faint italic">no figure</span>
            ) : (
              <span className="text-right tabular-nums">{formatCell(value, measured)}</span>
            )}
          </li>
        ))}
      </ul>
    </div>
  );
}

function Rows({ columns, rows }: ReportDetail) {
  // As in Chart, a report without columns draws nothing here, and its title and notes remain.
  if (columns.length === 0) return null;
  return (
    <div className="overflow-x-auto rounded-lg border">
      <table className="w-full text-sm">
        <thead>
          <tr className="border-b bg-muted text-muted-foreground text-xs">
            {columns.map(({ key, label, type }) => (
              <th
                key={key}
                scope="col"
                className={cn('px-3 py-1.5 font-medium', type === 'number' ? 'text-right' : 'text-left')}
              >
                {label}
              </th>
            ))}
          </tr>
        </thead>
        <tbody className="divide-y">
          {rows.map((row, i) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a row is its place in the report
            <tr key={i}>
              {columns.map((column) => {
                // A key missing from the row is treated like null and shown as a dash. Zero isn't
                // null, so it is still printed as 0.
                const value = row[column.key] ?? null;
                return (
                  <td
                    key={column.key}
                    className={cn(
                      'px-3 py-1.5',
                      column.type === 'number' && 'text-right font-mono text-xs tabular-nums',
                    )}
                  >
                    {value === null ? <span className="text-faint">—</span> : formatCell(value, column)}
                  </td>
                );
              })}
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  );
}

'use client';

import { useEffect, useMemo, useRef, useState } from 'react';
import { toast } from 'sonner';
import { agentProductName } from '@/common/agents/agent-catalogue';
import { OWN_CHOICE_OF_MODEL, prettyModelName } from '@/common/agents/model-names.pure';
import { type ActivityEntry, ActivityPage } from '@/common/records/project-activity';
import { roleLabel } from '@/common/tasks/roles.pure';
import { messageOf } from '@/common/text/error-message.pure';
import { activityAge } from '@/common/text/relative-time.pure';
import { titleCase } from '@/common/text/title-case.pure';
import { AgentMark } from '@/src/components/agents/agent-mark';
import { Ago } from '@/src/components/common/ago';
import { ErrorNote, FoldArrow, useBusy } from '@/src/components/kit';
import { askDaemon, dataOf } from '@/src/quarn-client/ask-daemon';
import { type Log, useLog } from '@/src/quarn-client/use-log';

/**
 * Goes into each request and into both notes below, so the wording on the page follows a change
 * made here.
 */
const DAYS = 7;
/**
 * Also the measure of a full page where the answer doesn't say whether more follows.
 */
const PAGE = 6;

/** The newest first, page by page. */
function activityOf(projectId: string): Log<ActivityPage> {
  // The offset counts rows from the newest. If the answer leaves hasMore out, a full page is taken
  // as a sign of more: 6 rows give true, 5 give false. When exactly 6 rows exist, "Show more" is
  // offered once, and the empty page it brings turns hasMore to false.
  const read = async (offset = 0): Promise<ActivityPage> => {
    const query = { projectId, days: DAYS, limit: PAGE, offset };
    const page = await dataOf(askDaemon({ reads: ActivityPage, path: '/project-activity', query }));
    return { ...page, hasMore: page.hasMore ?? page.rows.length === PAGE };
  };
  // Work that ends meanwhile pushes rows onto the next page, where they come a second time.
  const joined = (newer: ActivityEntry[], older: ActivityEntry[]) => {
    // Rows with the same id are kept once, in the newer list's version and place. Newer 9, 8, 7
    // joined with older 8, 7, 6 gives 9, 8, 7, 6. A doubled id would also clash as a React key in
    // the list below.
    const known = new Set(newer.map(({ id }) => id));
    return [...newer, ...older.filter(({ id }) => !known.has(id))];
  };
  return {
    open: () => read(),
    // Reads the first page again and answers with a function that works it into whatever rows are
    // known when that function is called.
    async news() {
      const page = await read();
      const isKnown = ({ id }: ActivityEntry) => page.rows.some((row) => row.id === id);
      // Where the page doesn't reach what is known, something may lie between them.
      return {
        // One shared row proves that the lists touch, so they are joined and the known hasMore
        // stays, because the old end of the list hasn't moved. With 6 to 1 known, a page of 9 to 4
        // gives 9 to 1. A page of 14 to 9 shares nothing: it replaces everything, its own hasMore
        // included, and the reader pages down again without a gap. An empty list is replaced in
        // the same way.
        add: (known) => (known.rows.some(isKnown) ? { ...known, rows: joined(page.rows, known.rows) } : page),
      };
    },
    // The number of known rows serves as the offset of the next page. The result is joined to the
    // rows present when the function is applied, not to those at the time of asking, so news that
    // came in between isn't lost.
    async earlier(known) {
      const { rows, hasMore } = await read(known.rows.length);
      return (now) => ({ rows: joined(now.rows, rows), hasMore });
    },
  };
}

/** Who did what lately: one line per finished piece of work. */
export function TeamActivity({
  projectId,
  enabled,
  onOpenTask,
}: {
  projectId: string;
  enabled: boolean;
  onOpenTask: (task: { taskId: string; title?: string | null }) => void;
}) {
  const [expanded, setExpanded] = useState(false);
  // activityOf builds new functions at each call. The memo keeps one and the same log from render
  // to render until the project changes.
  const log = useMemo(() => activityOf(projectId), [projectId]);
  // Null while the list is folded or no project is open. Otherwise the key carries the project's
  // id, which keeps the logs of two projects apart.
  const key = expanded && projectId ? `project-activity?project=${projectId}` : null;
  const { data, error, loading, loadEarlier } = useLog(key, log, {
    about: { kind: 'tasks', of: { projectId } },
  });
  const rows = data?.rows ?? [];
  // A failure is caught here and told as a toast, so the work handed to useBusy doesn't reject
  // because of it.
  const [busy, showMore] = useBusy(async () => {
    await loadEarlier().catch((failure) => toast.error(messageOf(failure)));
  });

  // Folds the list when the surroundings switch it off. Switching them on again doesn't unfold it:
  // that takes another press.
  useEffect(() => {
    if (!enabled) setExpanded(false);
  }, [enabled]);

  const section = useRef<HTMLElement>(null);
  // It opens at the end of a list, out of sight.
  // biome-ignore lint/correctness/useExhaustiveDependencies: more rows are further out of sight
  useEffect(() => {
    // With 'nearest' the page moves only as far as it must, and not at all if the section is
    // already in full view.
    if (expanded) section.current?.scrollIntoView({ block: 'nearest' });
  }, [expanded, rows.length]);

  let note: string | null = null;
  // The note stands in for missing rows only. Loading comes before error, and an error leaves the
  // note empty because ErrorNote gives the reason itself. Once there are rows, a further read
  // doesn't bring the note back.
  if (rows.length === 0) {
    note = loading ? `Reading the last ${DAYS} days…` : error ? null : `Nothing in the last ${DAYS} days.`;
  }
  return (
    <section ref={section}>
      <button
        type="button"
        aria-expanded={expanded}
        onClick={() => setExpanded(!expanded)}
        className="bm-focus flex h-8 w-full items-center justify-between rounded-sm px-2 font-medium hover:bg-accent"
      >
        What the team did
        <FoldArrow open={expanded} className="size-4 text-faint" />
      </button>
      {expanded ? (
        <div className="pb-2">
          {note ? <p className="px-2 py-1 text-muted-foreground text-xs">{note}</p> : null}
          {error ? <ErrorNote compact reason={error.message} className="px-2 py-1" /> : null}
          {rows.map((row) => (
            <ActivityLine key={row.id} row={row} onOpenTask={onOpenTask} />
          ))}
          {data?.hasMore ? (
            <button
              type="button"
              disabled={busy}
              onClick={showMore}
              className="bm-focus mt-1 rounded-sm px-2 text-link text-xs hover:underline disabled:opacity-50"
            >
              {busy ? 'Loading…' : 'Show more'}
            </button>
          ) : null}
        </div>
      ) : null}
    </section>
  );
}

/**
 * The line is a button that opens its task. Without a taskId it is disabled, and the check inside
 * onClick also narrows the type for onOpenTask.
 */
function ActivityLine({
  row,
  onOpenTask,
}: {
  row: ActivityEntry;
  onOpenTask: (task: { taskId: string; title?: string | null }) => void;
}) {
  // A step that nobody of the team was chosen for is the manager's.
  const isOfTeam = row.role || row.source === 'task';
  // A row with neither a role nor the source 'task' is named after its source, or "Teammate" if it
  // has none.
  const who = isOfTeam ? roleLabel(row.role) : titleCase(row.source ?? 'Teammate');
  // Missing parts stay in the array as empty values and are filtered out before joining, so no
  // stray dots appear. A model equal to OWN_CHOICE_OF_MODEL is left out too, since it names no
  // particular model.
  const runner = [
    row.agentType && agentProductName(row.agentType),
    row.agentModel && row.agentModel !== OWN_CHOICE_OF_MODEL && prettyModelName(row.agentModel),
    row.agentEffort,
  ];
  return (
    <button
      type="button"
      disabled={!row.taskId}
      title={row.title ?? undefined}
      onClick={() => row.taskId && onOpenTask({ taskId: row.taskId, title: row.title })}
      className="bm-focus flex w-full items-center gap-2 rounded-sm px-2 py-1 text-left text-xs enabled:hover:bg-accent"
    >
      {row.agentType ? <AgentMark agent={row.agentType} size={13} /> : null}
      <span className="shrink-0 font-medium">{who}</span>
      <span className="min-w-0 flex-1 truncate text-faint">{runner.filter(Boolean).join(' · ')}</span>
      {row.taskRef ? <span className="shrink-0 text-muted-foreground">{row.taskRef}</span> : null}
      <span className="w-14 shrink-0 text-right text-faint">
        <Ago at={row.at} as={activityAge} />
      </span>
    </button>
  );
}

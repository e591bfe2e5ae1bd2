'use client';

import { BookOpen, FileText } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { toast } from 'sonner';
import type { ApiFetchResult } from '@/common/daemon/envelope';
import { to } from '@/common/daemon/routes';
import { type ArchitectureDecisionRow, DecisionPage } from '@/common/records/project-memory';
import { wordsOnly } from '@/common/text/words-only.pure';
import { useBusyWith } from '@/src/components/kit';
import { useEnsureProjectFolder } from '@/src/quarn-client/use-project-folder';
import { useQuarnAction, useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { DecisionDetail } from './decision-detail';
import { DecisionForm } from './decision-form';
import { DeleteDecisionDialog } from './delete-decision-dialog';
import {
  NoRecords,
  RecordFilters,
  RecordListHeader,
  RecordRow,
  RecordRows,
  RecordTagBadges,
} from './record-list';
import { countLabel, formatWhen, isUnfiltered } from './record-paging.pure';
import { useRecordSearch } from './use-record-search';

/** Why the project is built the way it is. Every agent that works on it is given these records. */
export function DecisionsPanel({
  projectId,
  views,
  first = null,
  onOpen,
}: {
  projectId: string;
  views?: ReactNode;
  /** The decision to open with; with `onOpen`, the one that is open. */
  first?: string | null;
  onOpen?: (id: string | null) => void;
}) {
  const call = useQuarnAction();
  // What is recorded here also becomes a file in it.
  const { path: folder } = useEnsureProjectFolder(projectId);
  // The list, its filters and its search text live in this panel, not in the rows. They therefore
  // outlast a visit to a single decision, which replaces only what the panel renders.
  const { list, tags, colorForTag, search, setSearch, query, setQuery } = useRecordSearch(
    projectId,
    to('/projects/:projectId/architecture-decisions', { projectId }),
    DecisionPage,
  );
  const { rows } = list.paging;
  // While this is set, the form is shown, the Record action is disabled and the note for an empty
  // list is held back.
  const [writing, setWriting] = useState(false);
  const [own, setOwn] = useState(first);
  // With `onOpen` the parent owns the choice: `first` is the open id and the panel's own state
  // goes unused. Without it, `first` is only the starting value, and a later change to it opens
  // nothing.
  const [openId, look] = onOpen ? [first, onOpen] : [own, setOwn];
  // The whole row is kept, not just its id, because the dialog needs the title and `settle` needs
  // the id.
  const [asked, setAsked] = useState<ArchitectureDecisionRow | null>(null);
  const [busy, during] = useBusyWith();
  const listed = rows.find(({ id }) => id === openId);
  // An older one is in no list yet.
  const single = useQuarnFetch(
    openId &&
      !listed &&
      to('/projects/:projectId/architecture-decisions/:decisionId', { projectId, decisionId: openId }),
  );
  // The listed row wins, so a decision that is on the list opens at once with no request of its
  // own. The check on `openId` keeps an earlier single read from showing after the way back. Until
  // a single read has data, the list stays on screen.
  const open = listed ?? (openId ? single.data : null);

  // Carries out what was chosen in the dialog, which closes first; the row then shows as busy
  // until the reply is there. Retiring keeps the record and only changes its status to superseded.
  const settle = async ({ id }: ArchitectureDecisionRow, how: 'delete' | 'retire') => {
    setAsked(null);
    const path = to('/projects/:projectId/architecture-decisions/:decisionId', { projectId, decisionId: id });
    const request =
      how === 'delete'
        ? call({ path, method: 'DELETE' })
        : call({ path, method: 'PATCH', body: { status: 'superseded' } });
    const reply = await during<ApiFetchResult>(id, request);
    // A 404 on delete means the decision is already gone, which is what was wanted, so its row
    // goes as well. On retire the same 404 ends in the error message, as there is nothing left to
    // mark. A successful retire starts the list over instead of dropping a row, since the decision
    // still exists.
    if (how === 'delete' && (reply.ok || reply.status === 404)) list.remove(id);
    else if (reply.ok) list.restart();
    else toast.error(reply.error.message || 'That decision couldn’t be changed. Try again.');
  };
  // This return has to stay below the hooks: React needs the same hooks to run on every render,
  // whether a decision is open or not.
  if (open) return <DecisionDetail decision={open} folder={folder} onBack={() => look(null)} />;

  // Badges are passed as null when there are neither labels nor infra refs. Narrowing by a badge
  // is merged into the query, so other filters stay on; in that callback `to` is the narrowing and
  // hides the route helper of the same name.
  const row = (decision: ArchitectureDecisionRow) => {
    const { id, title, context, labels, infraRefs, createdAt } = decision;
    return (
      <RecordRow
        key={id}
        icon={<FileText />}
        title={title}
        preview={wordsOnly(context)}
        when={formatWhen(createdAt)}
        onOpen={() => look(id)}
        onDelete={() => setAsked(decision)}
        deleteLabel={`Delete the decision ${title}`}
        busy={busy === id}
        badges={
          labels.length + infraRefs.length > 0 ? (
            <RecordTagBadges
              of="decisions"
              labels={labels}
              infraRefs={infraRefs}
              colorForTag={colorForTag}
              onNarrow={(to) => setQuery({ ...query, ...to })}
            />
          ) : null
        }
      />
    );
  };
  return (
    <div className="space-y-5">
      <RecordListHeader
        title="Decisions"
        views={views}
        description="Why this project is built the way it is — recorded by you and by the agents as they work."
        count={countLabel(list.paging)}
        action={{ label: 'Record', onPress: () => setWriting(true), disabled: writing }}
        search={{ text: search, onChange: setSearch, placeholder: 'Search decisions…' }}
        filters={
          tags.length > 0 || query.infra ? (
            <RecordFilters tags={tags} query={query} setQuery={setQuery} />
          ) : undefined
        }
      />
      {writing ? (
        <DecisionForm
          projectId={projectId}
          onClose={() => setWriting(false)}
          onRecorded={() => {
            // The form has emptied its draft by now. Starting the list over is what brings in the
            // new decision, as nothing adds it to the rows here.
            setWriting(false);
            list.restart();
          }}
        />
      ) : null}
      {rows.length > 0 ? (
        <RecordRows list={list} meta="Recorded">
          {rows.map(row)}
        </RecordRows>
      ) : writing ? null : (
        <NoRecords
          list={list}
          filtered={!isUnfiltered(query)}
          search={search}
          what="decisions"
          icon={<BookOpen />}
        >
          Record the reasoning behind a choice and every agent that works here afterwards is given it.
        </NoRecords>
      )}
      {asked ? (
        <DeleteDecisionDialog
          title={asked.title}
          onClose={() => setAsked(null)}
          onRetire={() => void settle(asked, 'retire')}
          onDelete={() => void settle(asked, 'delete')}
        />
      ) : null}
    </div>
  );
}

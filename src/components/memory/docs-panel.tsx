'use client';

import { FileText } from 'lucide-react';
import { type ReactNode, useEffect, useState } from 'react';
import { toast } from 'sonner';
import { isRecord } from '@/common/daemon/json.pure';
import { to } from '@/common/daemon/routes';
import { blocksToMarkdown } from '@/common/memory/blocks-markdown.pure';
import { DOC_KIND_OPTIONS, docKindLabel } from '@/common/memory/doc-kinds';
import { DocumentPage, type DocumentRow } from '@/common/records/project-memory';
import { wordsOnly } from '@/common/text/words-only.pure';
import { KeepsState } from '@/src/components/common/kept-state';
import { ConfirmDialog, Select, useBusy } from '@/src/components/kit';
import { useProjectApps } from '@/src/quarn-client/use-project-apps';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';
import { DocumentLoader, prepareEditor } from './document-loader';
import {
  NoRecords,
  RecordBadge,
  RecordFilters,
  RecordListHeader,
  RecordRow,
  RecordRows,
  RecordTagBadges,
} from './record-list';
import { countLabel, formatWhen, isUnfiltered } from './record-paging.pure';
import { useRecordSearch } from './use-record-search';

/**
 * Switches between a project's list of documents and one open document. The list searches,
 * narrows, creates and deletes through the daemon, and opening or creating a document hands its id
 * up, which swaps the list for the loader. `ANY` exists only in the kind menu: the query itself
 * holds undefined when no kind is chosen, so the value is translated in both directions.
 */
const ANY = 'any';
const KINDS = [{ value: ANY, label: 'All kinds' }, ...DOC_KIND_OPTIONS];

/** What people and agents write about a project, to read and to write on. */
export function DocsPanel({
  projectId,
  views,
  first = null,
  narrow,
  onOpen,
}: {
  projectId: string;
  views?: ReactNode;
  /** It stands beside something else. */
  narrow?: boolean;
  /** The document to open with; with `onOpen`, the one that is open. */
  first?: string | null;
  onOpen?: (id: string | null) => void;
}) {
  const [own, setOwn] = useState(first);
  // Whichever side owns the id, `open` is the one way to change it: an id shows that document,
  // null leads back to the list. When the parent passes `onOpen`, it must also update `first`, or
  // nothing changes on screen.
  const [openId, open] = onOpen ? [first, onOpen] : [own, setOwn];
  return (
    <KeepsState>
      {openId ? (
        <DocumentLoader projectId={projectId} narrow={narrow} documentId={openId} onBack={() => open(null)} />
      ) : (
        <DocumentList projectId={projectId} views={views} onOpen={open} />
      )}
    </KeepsState>
  );
}

function DocumentList({
  projectId,
  views,
  onOpen,
}: {
  projectId: string;
  views?: ReactNode;
  onOpen: (id: string) => void;
}) {
  // One path serves both the search and the POST that creates a document.
  const path = to('/projects/:projectId/documents', { projectId });
  const call = useQuarnAction();
  const { apps } = useProjectApps(projectId);
  const { list, tags, colorForTag, search, setSearch, query, setQuery } = useRecordSearch(
    projectId,
    path,
    DocumentPage,
  );
  const { rows } = list.paging;
  const [asked, setAsked] = useState<DocumentRow | null>(null);
  // The fallback covers an app that isn't among the loaded ones, as while they are still being
  // read, and also one whose name is empty.
  const appName = (id: string) => apps.find((app) => app.id === id)?.name || 'One app';
  // Handed over as the effect itself, so it runs once the list is mounted. React would take a
  // returned function as the cleanup, so it should return nothing else.
  useEffect(prepareEditor, []);

  // Creates the document before anything is opened, because the editor is reached by the id in the
  // reply. On failure the search and filters stay as they were and the list remains.
  const [creating, create] = useBusy(async () => {
    const reply = await call({ path, method: 'POST', body: { title: 'Untitled' } });
    if (!reply.ok) {
      toast.error(reply.error.message || 'The document couldn’t be created. Try again.');
      return;
    }
    // Whoever comes back from it sees it in the list.
    setSearch('');
    // The new document is posted with nothing but a title, so a kind or app filter left on could
    // hide it.
    setQuery({});
    onOpen(reply.data.id);
  });
  // Gives the dialog its result: the message when deleting failed, null when it is done. The row
  // leaves the list only in the second case.
  const remove = async ({ id }: DocumentRow) => {
    const one = to('/projects/:projectId/documents/:documentId', { projectId, documentId: id });
    const reply = await call({ path: one, method: 'DELETE' });
    // A 404 counts as done, since the document is already gone and its row should go too.
    if (!reply.ok && reply.status !== 404) return reply.error.message;
    list.remove(id);
    return null;
  };

  // Each badge narrows the list by what it shows and keeps the filters already set: a click on the
  // kind while an app is chosen leaves both on. The wrapper is null when there is nothing to put
  // in it.
  const row = (document: DocumentRow) => {
    const { id, title, labels, infraRefs, webAppId, docKind, updatedAt } = document;
    return (
      <RecordRow
        key={id}
        icon={<FileText />}
        title={title}
        preview={openingOf(document)}
        when={formatWhen(updatedAt)}
        onOpen={() => onOpen(id)}
        onDelete={() => setAsked(document)}
        deleteLabel={`Delete the document ${title}`}
        badges={
          docKind || webAppId || labels.length + infraRefs.length > 0 ? (
            <>
              {docKind ? (
                <RecordBadge
                  title="Only documents of this kind"
                  onClick={() => setQuery({ ...query, kind: docKind })}
                >
                  {docKindLabel(docKind)}
                </RecordBadge>
              ) : null}
              {webAppId ? (
                <RecordBadge
                  title="Only documents about this app"
                  onClick={() => setQuery({ ...query, webAppId })}
                >
                  {appName(webAppId)}
                </RecordBadge>
              ) : null}
              <RecordTagBadges
                of="documents"
                labels={labels}
                infraRefs={infraRefs}
                colorForTag={colorForTag}
                onNarrow={(to) => setQuery({ ...query, ...to })}
              />
            </>
          ) : null
        }
      />
    );
  };
  // Filters stay visible while any is set, even with no rows. Otherwise a kind without documents
  // would empty the list and take away the menu needed to undo it.
  const filtered = !isUnfiltered(query);
  return (
    <div className="space-y-5">
      <RecordListHeader
        title="Documents"
        views={views}
        description="What you and your team wrote down — notes, plans and reports."
        count={countLabel(list.paging)}
        action={{ label: 'New document', onPress: () => void create(), disabled: creating }}
        search={{ text: search, onChange: setSearch, placeholder: 'Search documents…' }}
        filters={
          filtered || rows.length > 0 ? (
            <>
              <Select
                aria-label="Kind"
                className="h-6 w-auto text-xs"
                options={KINDS}
                value={query.kind ?? ANY}
                onChange={(kind) => setQuery({ ...query, kind: kind === ANY ? undefined : kind })}
              />
              <RecordFilters tags={tags} query={query} setQuery={setQuery} appName={appName} />
            </>
          ) : undefined
        }
      />
      {rows.length > 0 ? (
        <RecordRows list={list} meta="Changed">
          {rows.map(row)}
        </RecordRows>
      ) : (
        <NoRecords list={list} filtered={filtered} search={search} what="documents" icon={<FileText />}>
          Write down what your team should know. Agents keep their plans and reports here too.
        </NoRecords>
      )}
      {asked ? (
        <ConfirmDialog
          title={`Delete the document “${asked.title}”?`}
          description="Its text and its file in the project’s folder are removed for everyone."
          action="Delete"
          onConfirm={() => remove(asked)}
          onClose={() => setAsked(null)}
        />
      ) : null}
    </div>
  );
}

/** The first words of a document, without its headings. */
function openingOf({ contentJson }: DocumentRow): string | undefined {
  // Held as unknown because the stored text may be any JSON: what isn't an array counts as no
  // blocks, and entries that aren't records are dropped.
  const blocks: unknown = JSON.parse(contentJson);
  // Headings go before the cut to three. For heading, paragraph, heading, paragraph, paragraph
  // this gives three paragraphs; cutting first would leave just one.
  const text = (Array.isArray(blocks) ? blocks.filter(isRecord) : [])
    .filter(({ type }) => type !== 'heading')
    .slice(0, 3);
  // A document with no words in those blocks gives undefined instead of an empty string, so its
  // row is handed no preview.
  return wordsOnly(blocksToMarkdown(text)) || undefined;
}

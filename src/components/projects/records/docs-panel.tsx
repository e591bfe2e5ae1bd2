'use client';

import { Cloud, FileText, Tag } from 'lucide-react';
import { useEffect, useMemo, useState } from 'react';
import { toast } from 'sonner';
import { isRecord } from '@/common/daemon/json.pure';
import { blocksToMarkdown } from '@/common/memory/blocks-markdown.pure';
import { DOC_KIND_OPTIONS, docKindLabel } from '@/common/memory/doc-kinds';
import type { DocumentRow } from '@/common/memory/records';
import { ConfirmDialog, labelChipStyle, Select } from '@/src/components/kit';
import { useProjectApps } from '@/src/quarn-client/use-project-apps';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';
import { DocumentLoader } from './document-loader';
import {
  NoRecords,
  RecordBadge,
  RecordColumns,
  RecordFilterChips,
  RecordListFooter,
  RecordListHeader,
  RecordRow,
  RecordTagFilter,
} from './record-list';
import { countLabel, formatWhen, isUnfiltered, type RecordQuery } from './record-paging.pure';
import { useRecordList } from './use-record-list';
import { useProjectRecordTags } from './use-record-tags';

/**
 * The pause in milliseconds after the last keystroke before the search text enters the query.
 * Someone who types “plan” with less than 250 ms between the keys changes the query once, not four
 * times.
 */
const TYPING_MS = 250;
/**
 * This caps only the badges of a row. The tag filter is still fed every label of the loaded rows,
 * so a document's fourth label can be found there though its row doesn't show it.
 */
const MOST_LABELS = 3;
const MOST_REFS = 2;
/**
 * Stands for “no kind chosen” in the select, whose options each carry a text value. It never
 * enters the query: picking it stores undefined, and an undefined kind is shown as this option.
 */
const ANY = 'any';
const KINDS = [{ value: ANY, label: 'All kinds' }, ...DOC_KIND_OPTIONS];

/** What people and agents write about a project, to read and to write on. */
export function DocsPanel({
  projectId,
  first = null,
  narrow,
}: {
  projectId: string;
  /** It stands beside something else. */
  narrow?: boolean;
  /** The document to open with. */
  first?: string | null;
}) {
  // `first` only seeds the state. Passing another id later doesn't switch the document while this
  // panel stays mounted.
  const [openId, setOpenId] = useState(first);
  // List and document replace each other, so opening a document unmounts the list. Its search text
  // and filters live in its own state and start empty again on the way back.
  return openId ? (
    <DocumentLoader {...{ projectId, narrow }} documentId={openId} onBack={() => setOpenId(null)} />
  ) : (
    <DocumentList projectId={projectId} onOpen={setOpenId} />
  );
}

function DocumentList({ projectId, onOpen }: { projectId: string; onOpen: (id: string) => void }) {
  const path = `/projects/${encodeURIComponent(projectId)}/documents`;
  const call = useQuarnAction();
  const { apps } = useProjectApps(projectId);
  const [search, setSearch] = useState('');
  const [query, setQuery] = useState<RecordQuery>({});
  const list = useRecordList<DocumentRow>(path, query);
  const { rows, total } = list.paging;
  // The labels are memoized on `rows`, so the hook gets the same array between renders, for
  // instance while someone types, and a new one only when the rows change.
  const { tags, colorForTag } = useProjectRecordTags(
    projectId,
    useMemo(() => rows.map(({ labels }) => labels), [rows]),
  );
  const [creating, setCreating] = useState(false);
  const [asked, setAsked] = useState<DocumentRow | null>(null);
  // Also covers the time before the apps are read, an app that is no longer among them, and one
  // with an empty name.
  const appName = (id: string) => apps.find((app) => app.id === id)?.name || 'One app';

  useEffect(() => {
    const timer = setTimeout(() => {
      // Blank text becomes undefined, which means no search: “  plan ” searches for “plan”, and
      // three spaces for nothing.
      const q = search.trim() || undefined;
      // The updater works on the latest query, so a filter picked while the timer ran is kept.
      // Returning the same object for an unchanged text, as on the first run after mounting,
      // spares a new query.
      setQuery((known) => (known.q === q ? known : { ...known, q }));
    }, TYPING_MS);
    // Each keystroke cancels the timer of the one before, and unmounting cancels the last.
    return () => clearTimeout(timer);
  }, [search]);

  const create = async () => {
    setCreating(true);
    const reply = await call<DocumentRow>({ path, method: 'POST', body: { title: 'Untitled' } });
    // This comes before `onOpen`, which takes this list off the page. After a failure it is what
    // makes the button usable again.
    setCreating(false);
    if (reply.ok) onOpen(reply.data.id);
    else toast.error(reply.error.message || 'The document couldn’t be created. Try again.');
  };
  const remove = async ({ id }: DocumentRow) => {
    const reply = await call({ path: `${path}/${encodeURIComponent(id)}`, method: 'DELETE' });
    // A 404 counts as done: the document is already gone, so its row has to go too. Other failures
    // return their message to the dialog and leave the row in place; null means success.
    if (!reply.ok && reply.status !== 404) return reply.error.message;
    list.remove(id);
    return null;
  };

  // Each badge of a row is a shortcut to a filter. It sets one field of the query and keeps the
  // others, so clicking a kind and then a label narrows the list by both.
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
              {labels.slice(0, MOST_LABELS).map((label) => (
                <RecordBadge
                  key={label}
                  icon={<Tag />}
                  title={`Only documents tagged ${label}`}
                  style={labelChipStyle(colorForTag(label))}
                  onClick={() => setQuery({ ...query, label })}
                >
                  {label}
                </RecordBadge>
              ))}
              {infraRefs.slice(0, MOST_REFS).map((infra) => (
                <RecordBadge
                  key={infra}
                  icon={<Cloud />}
                  title={`Only documents about ${infra}`}
                  onClick={() => setQuery({ ...query, infra })}
                >
                  {infra}
                </RecordBadge>
              ))}
            </>
          ) : null
        }
      />
    );
  };
  // Keeps the filters on the page when they match nothing. Judged by the rows alone, they would
  // vanish with the last match and couldn't be cleared any more.
  const filtered = !isUnfiltered(query);
  return (
    <div className="space-y-5">
      <RecordListHeader
        title="Documents"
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
              {tags.length > 0 ? (
                <RecordTagFilter
                  tags={tags}
                  value={query.label}
                  onPick={(label) => setQuery({ ...query, label })}
                />
              ) : null}
              <RecordFilterChips
                query={query}
                appName={appName}
                onClear={(field) => setQuery({ ...query, [field]: undefined })}
              />
            </>
          ) : undefined
        }
      />
      {rows.length > 0 ? (
        <div>
          <RecordColumns meta="Changed" />
          <ul className="py-1">{rows.map(row)}</ul>
          <RecordListFooter shown={rows.length} total={total} loading={list.busy} onMore={list.more} />
        </div>
      ) : (
        <NoRecords list={list} filtered={filtered} what="documents" icon={<FileText />}>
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
  const blocks: unknown = JSON.parse(contentJson);
  // Headings are dropped before the cut, so they don't use up any of the three blocks: heading,
  // paragraph, heading, paragraph yields both paragraphs. Parsed content that is no array counts
  // as no blocks.
  const text = (Array.isArray(blocks) ? blocks.filter(isRecord) : [])
    .filter(({ type }) => type !== 'heading')
    .slice(0, 3);
  // Marks are removed before the spaces are collapsed, so the gaps they leave close as well:
  // “**Plan**”, an empty line and “`run` it” become “Plan run it”. The cut to 200 characters comes
  // last and counts only what is shown. Empty text turns into undefined, so the row gets no
  // preview.
  return (
    blocksToMarkdown(text)
      .replace(/[*_`#>|]+/g, '')
      .replace(/\s+/g, ' ')
      .trim()
      .slice(0, 200) || undefined
  );
}

/*
 * Declares the routes for documents, requirements, decisions, cards and attachments by handing
 * tables of fields and filters to `collection`, then spreads the results into one route table. The
 * `complete` hooks add what a table cannot express: one document per card, labels registered on
 * use, numbered card keys, and the card of an attachment. Labels have handlers of their own, which
 * share `findLabel` with the cards.
 */
import { DOC_KINDS } from '@/common/memory/doc-kinds';
import { ArchitectureDecisionRow, DocumentRow, RequirementRow } from '@/common/records/project-memory';
import { anything, count, listIn } from '@/common/records/schema';
import { AttachmentRow, LabelRow, WorkItemRow } from '@/common/records/work-item';
import { WORK_ITEM_PRIORITIES } from '@/common/tasks/work-items.pure';
import type { CloudCall } from '@/stand-ins/cloud/call';
import { collection, found, has, is } from '@/stand-ins/cloud/collection';
import { conflict } from '@/stand-ins/cloud/failure';
import { fieldsOf, readNew } from '@/stand-ins/cloud/fields';
import { created } from '@/stand-ins/cloud/reply';
import type { CloudRoutes } from '@/stand-ins/cloud/router';
import type { Row } from '@/stand-ins/cloud/rows';

/** What a project writes down: documents, requirements, decisions, and the cards and labels of its board. */

const BY_SUBJECT = {
  q: found('title'),
  label: has('labels'),
  webAppId: is('web_app_id'),
  infra: has('infra_refs'),
};

/**
 * Lets a document through if it names no card. Otherwise the card has to exist and no other
 * document of the project may name it already, so a card has one document at most.
 */
function oneDocumentPerItem(call: CloudCall, fields: Record<string, unknown>): Record<string, unknown> {
  const { work_item_id } = fields as { work_item_id?: string | null };
  if (!work_item_id) return fields;
  call.need('work_item', work_item_id);
  if (call.store.first('document', { under: call.project, where: { work_item_id } }))
    throw conflict('This work item already has a document.');
  return fields;
}

const documents = collection({
  kind: 'document',
  path: '/documents',
  fields: {
    ...fieldsOf(DocumentRow, {
      title: { required: true },
      workItemId: { fixed: true },
      docKind: { oneOf: DOC_KINDS, from: 'kind' },
    }),
    content_json: listIn(anything()),
  },
  order: 'updated_at desc',
  filters: { ...BY_SUBJECT, kind: is('doc_kind'), workItemId: is('work_item_id') },
  // `old` is the row when one is being changed. The check is for new documents only, since the
  // work item is fixed from then on.
  complete: (call, fields, old) => (old ? fields : oneDocumentPerItem(call, fields)),
});

const requirements = collection({
  kind: 'requirement',
  path: '/requirements',
  fields: fieldsOf(RequirementRow, { title: { required: true }, status: { initial: 'draft' } }),
  verbs: ['list', 'create', 'read', 'change'],
});

/**
 * Of the fields listed here `status` alone is not fixed: the wording stands, while its standing
 * can still change.
 */
const decisions = collection({
  kind: 'decision',
  path: '/architecture-decisions',
  fields: fieldsOf(ArchitectureDecisionRow, {
    // The text of a decision never changes: a new decision replaces it.
    title: { required: true, fixed: true },
    context: { fixed: true },
    decision: { required: true, fixed: true },
    consequences: { fixed: true },
    conversationId: { fixed: true },
    status: { initial: 'accepted' },
  }),
  filters: { ...BY_SUBJECT, status: is('status') },
});

/** A label comes into being where it is first used. */
function registerLabels(call: CloudCall, project: string, names: unknown): void {
  // Each name is looked up after the one before it was inserted, so `Bug` and `bug` in one list
  // make a single label, spelled like the first. Without `labels`, as in a change that leaves them
  // alone, nothing happens.
  for (const name of (names as string[] | undefined) ?? [])
    if (!findLabel(call, project, name)) call.store.insert('label', project, { name, color: null });
}

/**
 * Compares in code over the project's whole list, so that names differing only in upper and lower
 * case count as one label.
 */
const findLabel = (call: CloudCall, project: string, name: string) =>
  call.store.list('label', { under: project }).find((label) => same(label.name, name));
const same = (a: unknown, b: string) => String(a).toLowerCase() === b.toLowerCase();

const labelView = ({ id, name, color }: Row) => ({ id, name, color });

function addLabel(call: CloudCall) {
  const project = call.project;
  const fields = readNew(fieldsOf(LabelRow, { name: { required: true } }), call.body);
  const known = findLabel(call, project, fields.name);
  // A label that exists is returned as it stands: a color in the body does not replace its own,
  // and the answer is not marked as created.
  return known ? labelView(known) : created(labelView(call.store.insert('label', project, fields)));
}

const cards = collection({
  kind: 'work_item',
  path: '/work-items',
  fields: fieldsOf(WorkItemRow, {
    title: { required: true },
    priority: { oneOf: WORK_ITEM_PRIORITIES },
    key: 'ours',
  }),
  filters: { webAppId: (app) => ({ web_app_id: app === 'none' ? null : app }), label: has('labels') },
  complete: (call, fields, old) => {
    // A change takes the project from the stored card, so its labels are registered where the card
    // lives; only a new card takes it from the call.
    const project = old ? String(old.project_id) : call.project;
    registerLabels(call, project, fields.labels);
    // A change stops here and draws no number, so a card keeps its key for good.
    if (old) return fields;
    const { key_prefix } = call.store.get('project', project)!;
    // Each project has a counter of its own. With the prefix `AB` and 7 as the next number, the
    // card becomes `AB-7`.
    return { ...fields, key: `${key_prefix}-${call.store.next(`key:${project}`)}` };
  },
});

const cardAttachments = collection({
  kind: 'work_attachment',
  path: '/work-items/:card/attachments',
  under: { kind: 'work_item', segment: 'card' },
  fields: {
    ...fieldsOf(AttachmentRow, {
      fileName: { required: true },
      mimeType: { initial: 'application/octet-stream' },
      workItemId: 'ours',
      storagePath: 'ours',
    }),
    size_bytes: count(),
  },
  verbs: ['list', 'create', 'read'],
  // The card comes from the path and is written over the fields last, so nothing in the body can
  // attach the file elsewhere.
  complete: (call, fields) => ({ ...fields, work_item_id: call.param('card') }),
  // Sizes can outgrow a double, so they travel as text.
  view: (row) => ({ ...row, size_bytes: String(row.size_bytes) }),
});

export const cloudKnowledgeRoutes: CloudRoutes = {
  ...documents,
  ...requirements,
  ...decisions,
  ...cards,
  ...cardAttachments,
  'GET /labels': (call) =>
    call.store.list('label', { under: call.project, order: 'name asc' }).map(labelView),
  'POST /labels': addLabel,
  'DELETE /labels/:label': (call) => {
    // `need` turns an unknown label away first. Only the label's row is removed here; the names
    // that cards hold in their own `labels` are not touched.
    const { id } = call.need('label', call.param('label'));
    call.store.remove(id);
    return { deleted: true, id };
  },
};

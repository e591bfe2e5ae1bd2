import type { Call } from '@/stand-ins/cloud/call';
import { collection, has, is, like } from '@/stand-ins/cloud/collection';
import { conflict } from '@/stand-ins/cloud/failure';
import { type Fields, list, number, oneOf, readNew, text, texts } from '@/stand-ins/cloud/fields';
import { created } from '@/stand-ins/cloud/reply';
import type { Routes } from '@/stand-ins/cloud/router';
import type { Row } from '@/stand-ins/cloud/rows';

/** What a project writes down: documents, requirements, decisions, and the cards and labels of its board. */

/** What documents and decisions say they are about. */
const ABOUT: Fields = {
  labels: texts({ initial: [] }),
  web_app_id: text(),
  infra_refs: texts({ initial: [] }),
};
const BY_SUBJECT = {
  q: like('title'),
  label: has('labels'),
  webAppId: is('web_app_id'),
  infra: has('infra_refs'),
};

function oneDocumentPerItem(call: Call, fields: Record<string, unknown>): Record<string, unknown> {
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
    title: text({ required: true }),
    content_json: list({ initial: [] }),
    work_item_id: text({ fixed: true }),
    file_path: text(),
    doc_kind: oneOf(['architecture', 'api-spec', 'flow', 'tech-spec', 'plan', 'note'], { from: ['kind'] }),
    ...ABOUT,
  },
  order: 'updated_at desc',
  filters: { ...BY_SUBJECT, kind: is('doc_kind'), workItemId: is('work_item_id') },
  totals: true,
  complete: (call, fields, old) => (old ? fields : oneDocumentPerItem(call, fields)),
});

const requirements = collection({
  kind: 'requirement',
  path: '/requirements',
  fields: {
    title: text({ required: true }),
    body: text({ initial: '' }),
    status: text({ initial: 'draft' }),
    file_path: text(),
  },
  verbs: ['list', 'create', 'read', 'change'],
});

const decisions = collection({
  kind: 'decision',
  path: '/architecture-decisions',
  fields: {
    // The text of a decision never changes: a new decision replaces it.
    title: text({ required: true, fixed: true }),
    context: text({ initial: '', fixed: true }),
    decision: text({ required: true, fixed: true }),
    consequences: text({ fixed: true }),
    conversation_id: text({ fixed: true }),
    status: text({ initial: 'accepted' }),
    file_path: text(),
    ...ABOUT,
  },
  filters: { ...BY_SUBJECT, status: is('status') },
  totals: true,
});

/** A label comes into being where it is first used. */
function registerLabels(call: Call, project: string, names: unknown): void {
  for (const name of (names as string[] | undefined) ?? [])
    if (!findLabel(call, project, name)) call.store.insert('label', project, { name, color: null });
}

const findLabel = (call: Call, project: string, name: string) =>
  call.store.list('label', { under: project }).find((label) => same(label.name, name));
const same = (a: unknown, b: string) => String(a).toLowerCase() === b.toLowerCase();

const labelView = ({ id, name, color }: Row) => ({ id, name, color });

function addLabel(call: Call) {
  const project = call.project;
  const fields = readNew({ name: text({ required: true }), color: text() }, call.body);
  const known = findLabel(call, project, fields.name as string);
  return known ? labelView(known) : created(labelView(call.store.insert('label', project, fields)));
}

const cards = collection({
  kind: 'work_item',
  path: '/work-items',
  fields: {
    title: text({ required: true }),
    web_app_id: text(),
    description: text(),
    status: oneOf(['backlog', 'in-progress', 'in-review', 'done'], { initial: 'backlog' }),
    priority: oneOf(['low', 'normal', 'high', 'urgent'], { initial: 'normal' }),
    labels: texts({ initial: [] }),
    owner_human: text(),
    delegate_agent_type: text(),
    milestone_id: text(),
  },
  filters: { webAppId: (app) => ({ web_app_id: app === 'none' ? null : app }), label: has('labels') },
  complete: (call, fields, old) => {
    const project = old ? String(old.project_id) : call.project;
    registerLabels(call, project, fields.labels);
    if (old) return fields;
    const { key_prefix } = call.store.get('project', project)!;
    return { ...fields, key: `${key_prefix}-${call.store.next(`key:${project}`)}` };
  },
});

const cardAttachments = collection({
  kind: 'work_attachment',
  path: '/work-items/:card/attachments',
  under: { kind: 'work_item', segment: 'card' },
  fields: {
    file_name: text({ required: true }),
    mime_type: text({ initial: 'application/octet-stream' }),
    size_bytes: number({ initial: 0 }),
  },
  verbs: ['list', 'create', 'read'],
  complete: (call, fields) => ({ ...fields, work_item_id: call.param('card') }),
  // Sizes can outgrow a double, so they travel as text.
  view: (row) => ({ ...row, size_bytes: String(row.size_bytes) }),
});

export const knowledgeRoutes: Routes = {
  ...documents,
  ...requirements,
  ...decisions,
  ...cards,
  ...cardAttachments,
  'GET /labels': (call) =>
    call.store.list('label', { under: call.project, order: 'name asc' }).map(labelView),
  'POST /labels': addLabel,
  'DELETE /labels/:label': (call) => {
    const { id } = call.need('label', call.param('label'));
    call.store.remove(id);
    return { deleted: true, id };
  },
};

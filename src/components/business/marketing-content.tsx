'use client';

import { useState } from 'react';
import { id, openRecord } from '@/common/records/schema';
import { SegmentedTabs } from '@/src/components/kit';
import { inWords } from '@/src/components/records/cell-format.pure';
import {
  centsProblem,
  currencyProblem,
  formatMoney,
  wholeAmount,
  worthOfCents,
} from '@/src/components/records/money.pure';
import {
  type BusinessRecord,
  type FieldSpec,
  type Values,
  withJsonBody,
} from '@/src/components/records/record-body.pure';
import type { ColumnSpec } from '@/src/components/records/record-list';
import { type BusinessRecordKind, RecordTab } from '@/src/components/records/record-tab';
import { statusColumn } from '@/src/components/records/status-badge';
import { currencyOf } from './commerce/commerce-records';
import { useBusinessConfig } from './use-business-config';

/** What a business says to the world: eight kinds of records, each of them data for the same table and editor. */

const words = (...values: string[]) => values.map((value) => ({ value, label: inWords(value) }));
/**
 * Null and undefined become an empty string, so titles and questions don't read "null".
 */
const text = (value: unknown) => String(value ?? '');

/**
 * These specs are shared by several kinds. Where a kind needs a variation it spreads the spec into
 * a new object, as with the `slug` of email templates; changing one in place would change it for
 * every kind that uses it.
 */
const name: FieldSpec = { key: 'name', required: true, wide: true };
const title: FieldSpec = { key: 'title', wide: true };
const active: FieldSpec = { key: 'is_active', label: 'Active', type: 'boolean' };
const slug: FieldSpec = { key: 'slug', placeholder: 'about-us' };
const body: FieldSpec = { key: 'body', type: 'textarea', placeholder: '{"text": "Hello world"}' };

/**
 * Looks at the form's values, so hint and check follow the type as it is chosen, before anything
 * is saved.
 */
const isFixed = ({ type }: Values) => type === 'fixed_amount';

/** They are shown and edited field by field, so one schema reads them all. */
type FieldsAlone = Omit<BusinessRecordKind, 'reads'>;
/**
 * Names the id alone; `Kinds` adds this schema as `reads` to whichever kind it shows. The other
 * fields have no declared types, which is why the renderers below pass them through `text` or
 * `fileSize`.
 */
const ROW = openRecord({ id: id() });

/** Pages and posts: their content is JSON, and they go online by a verb of their own. */
const PUBLISHED: Pick<BusinessRecordKind, 'toForm' | 'toSend' | 'verbs'> = {
  // The stored content is an object, but the textarea needs text, so it is written out as indented
  // JSON; `withJsonBody` handles the way back. A missing body becomes null, not the word "null" in
  // the field.
  toForm: (row) => ({ ...row, body: row.body ? JSON.stringify(row.body, null, 2) : null }),
  toSend: withJsonBody,
  verbs: {
    width: 90,
    // A row that is already published offers no verb; any other status, archived included, offers
    // Publish.
    of: ({ status }) =>
      status === 'published' ? [] : [{ verb: 'publish', label: 'Publish', variant: 'primary' }],
  },
};

/**
 * `Kinds` makes one tab of each entry, in this order, and opens the first. The key identifies the
 * tab, while `path` and `title` are what the table and the tab's label use.
 */
const MARKETING: Record<string, FieldsAlone> = {
  campaigns: {
    path: 'campaigns',
    title: 'Campaigns',
    columns: [
      { key: 'name' },
      { key: 'type' },
      statusColumn(),
      { key: 'subject' },
      { key: 'scheduled_at', label: 'Scheduled' },
      { key: 'audience_count', label: 'Audience' },
    ],
    addLabel: 'Add campaign',
    // Called without a row when a new record is being made, and with the row when one is edited.
    editorTitle: (row) => (row ? `Edit ${text(row.name)}` : 'New campaign'),
    fields: [
      name,
      { key: 'type', type: 'select', options: words('email', 'sms', 'social', 'push') },
      { key: 'status', type: 'select', options: words('draft', 'scheduled', 'sent', 'cancelled') },
      { key: 'subject', wide: true },
      { key: 'scheduled_at', label: 'Scheduled', type: 'datetime' },
      { key: 'audience_count', label: 'Audience', type: 'number', hideOnCreate: true },
    ],
    deleteQuestion: (row) => `Delete campaign "${text(row.name)}"?`,
    emptyText: 'No campaigns yet.',
  },
  discounts: {
    path: 'discounts',
    title: 'Discounts',
    columns: [
      { key: 'code' },
      { key: 'type' },
      {
        key: 'value',
        // The cloud keeps cents, and "500 chf" would be read as francs.
        render: ({ type, value, currency }) =>
          type === 'fixed_amount' ? formatMoney(wholeAmount(value), currencyOf(currency)) : text(value),
      },
      { key: 'currency' },
      { key: 'is_active', label: 'Active' },
      { key: 'ends_at', label: 'Ends' },
    ],
    addLabel: 'Add discount',
    // A discount has no name, so its code stands for it here and in the delete question.
    editorTitle: (row) => (row ? `Edit ${text(row.code)}` : 'New discount'),
    fields: [
      { key: 'code', required: true, placeholder: 'WELCOME10' },
      { key: 'type', type: 'select', options: words('percentage', 'fixed_amount', 'free_shipping') },
      {
        key: 'value',
        type: 'number',
        // `value` and `currency` are taken out of the values, but `type` stays in the rest, where
        // `isFixed` looks for it. For a fixed amount of 5000 in eur the hint reads "That is
        // €50.00". For other types, or when no worth can be told, the general hint is shown.
        hint: ({ value = '', currency, ...values }) =>
          (isFixed(values) && worthOfCents(value, currencyOf(currency))) || 'Percent, or an amount in cents',
        // Shown for percentages alone; a fixed amount gets its currency through the hint.
        unit: ({ type }) => (type === 'percentage' ? '%' : ''),
        // Whole cents are demanded of fixed amounts only: "1.250,50" is refused there, while for a
        // percentage this check reports nothing. An untouched field has no value yet and is
        // checked as an empty string.
        problem: ({ value = '', ...values }) => (isFixed(values) ? centsProblem(value) : null),
      },
      {
        key: 'currency',
        type: 'currency',
        placeholder: 'usd',
        // Checked whatever the type is, so a percentage with a malformed currency is held back as
        // well.
        problem: ({ currency }) => currencyProblem(currency),
      },
      active,
      { key: 'ends_at', label: 'Ends', type: 'datetime' },
    ],
    deleteQuestion: (row) => `Delete discount "${text(row.code)}"?`,
    emptyText: 'No discounts yet.',
  },
  'email-templates': {
    path: 'email-templates',
    title: 'Email Templates',
    columns: [
      { key: 'name' },
      { key: 'slug' },
      { key: 'category' },
      { key: 'subject' },
      { key: 'is_active', label: 'Active' },
    ],
    addLabel: 'Add template',
    editorTitle: (row) => (row ? `Edit ${text(row.name)}` : 'New email template'),
    fields: [
      name,
      { ...slug, placeholder: 'order-confirmation' },
      { key: 'category', placeholder: 'Orders' },
      { key: 'subject', wide: true },
      active,
    ],
    deleteQuestion: (row) => `Delete email template "${text(row.name)}"?`,
    emptyText: 'No email templates yet.',
  },
  'seo-configs': {
    path: 'seo-configs',
    title: 'SEO Configs',
    columns: [
      { key: 'page_type', label: 'Page type' },
      { key: 'title' },
      { key: 'canonical_url', label: 'Canonical URL' },
      { key: 'robots' },
    ],
    addLabel: 'Add SEO config',
    // These records have no name of their own, so the page type identifies them in the title and
    // in the question below.
    editorTitle: (row) => (row ? `Edit ${text(row.page_type)} SEO` : 'New SEO config'),
    fields: [
      { key: 'page_type', label: 'Page type', placeholder: 'home' },
      { key: 'robots', placeholder: 'index, follow' },
      title,
      { key: 'canonical_url', label: 'Canonical URL', placeholder: 'https://example.com/', wide: true },
    ],
    deleteQuestion: (row) => `Delete SEO config for "${text(row.page_type)}"?`,
    emptyText: 'No SEO configs yet.',
  },
  'social-accounts': {
    path: 'social-accounts',
    title: 'Social Accounts',
    columns: [
      { key: 'platform' },
      { key: 'account_name', label: 'Account' },
      { key: 'is_connected', label: 'Connected' },
      { key: 'follower_count', label: 'Followers' },
    ],
    addLabel: 'Add account',
    editorTitle: (row) => (row ? `Edit ${text(row.platform)}` : 'New social account'),
    fields: [
      { key: 'platform', placeholder: 'Instagram' },
      { key: 'account_name', label: 'Account', placeholder: '@example' },
      { key: 'is_connected', label: 'Connected', type: 'boolean' },
      { key: 'follower_count', label: 'Followers', type: 'number' },
    ],
    // The question speaks of removing, unlike the other kinds, though it belongs to the same
    // delete action.
    deleteQuestion: (row) => `Remove ${text(row.platform)} account?`,
    emptyText: 'No social accounts connected yet.',
  },
};

/**
 * Shown in the tables of pages and posts, but neither form has a field for it.
 */
const publishedAt: ColumnSpec = { key: 'published_at', label: 'Published' };
/**
 * Both kinds that use it add `hideOnCreate`, so the status can't be chosen for a new record, only
 * when editing one.
 */
const state: FieldSpec = { key: 'status', type: 'select', options: words('draft', 'published', 'archived') };

/**
 * Pages and posts spread `PUBLISHED` for their JSON body and the Publish verb. Both need a title,
 * so they override the shared `title` spec, which is optional for SEO configs. `media` has neither
 * fields nor an add label and is there to be looked at.
 */
const CONTENT: Record<string, FieldsAlone> = {
  pages: {
    ...PUBLISHED,
    path: 'pages',
    title: 'Pages',
    columns: [{ key: 'title' }, { key: 'slug' }, statusColumn(), publishedAt],
    addLabel: 'Add page',
    editorTitle: (row) => (row ? `Edit ${text(row.title)}` : 'New page'),
    fields: [{ ...title, required: true }, slug, { ...state, hideOnCreate: true }, body],
    deleteQuestion: (row) => `Delete page "${text(row.title)}"?`,
    emptyText: 'No pages yet.',
  },
  'blog-posts': {
    ...PUBLISHED,
    path: 'blog-posts',
    title: 'Blog Posts',
    columns: [{ key: 'title' }, { key: 'category' }, statusColumn(), publishedAt],
    addLabel: 'Add blog post',
    editorTitle: (row) => (row ? `Edit ${text(row.title)}` : 'New blog post'),
    fields: [{ ...title, required: true }, { key: 'category' }, { ...state, hideOnCreate: true }, body],
    deleteQuestion: (row) => `Delete blog post "${text(row.title)}"?`,
    emptyText: 'No blog posts yet.',
  },
  media: {
    path: 'media',
    title: 'Media',
    columns: [
      { key: 'file_name', label: 'File name' },
      { key: 'mime_type', label: 'Type' },
      { key: 'folder' },
      { key: 'file_size_bytes', label: 'Size', render: (row) => fileSize(row.file_size_bytes) },
    ],
    emptyText: "Media uploaded via the AI agent shows up here. There's no manual upload UI in this pass.",
  },
};

const KB = 1024;

/**
 * Sizes use steps of 1024: 512 gives "512 B", 1536 gives "1.5 KB" and 5,242,880 gives "5.0 MB".
 * Megabytes are the largest unit, so 2 GB reads "2048.0 MB".
 */
export function fileSize(value: unknown): string {
  // Null and an empty string are caught first because `Number` turns both into 0, and an unknown
  // size would then read "0 B". Numbers that arrive as strings are converted.
  const bytes = value === null || value === undefined || value === '' ? Number.NaN : Number(value);
  // Unknown, unreadable, infinite and negative sizes all end as a dash.
  if (!Number.isFinite(bytes) || bytes < 0) return '—';
  if (bytes < KB) return `${bytes} B`;
  return bytes < KB * KB ? `${(bytes / KB).toFixed(1)} KB` : `${(bytes / KB / KB).toFixed(1)} MB`;
}

/** Several kinds of records under one tab, one at a time. */
function Kinds({
  projectId,
  kinds,
  label,
  start,
}: {
  projectId: string;
  kinds: Record<string, FieldsAlone>;
  label: string;
  /**
   * Values a new record begins with; leaving it out starts the form empty.
   */
  start?: BusinessRecord;
}) {
  // Needs at least one kind, since the first key is taken without a check. `chosen` is also the
  // key of the `RecordTab` below, so switching kinds mounts a new one, and an open editor or
  // loaded rows of one kind can't carry over to the next.
  const [chosen, setChosen] = useState(Object.keys(kinds)[0]!);
  return (
    <div className="flex min-h-0 flex-col items-stretch gap-4">
      <SegmentedTabs
        label={label}
        className="self-start"
        value={chosen}
        onChange={setChosen}
        options={Object.entries(kinds).map(([value, kind]) => ({ value, label: inWords(kind.title) }))}
      />
      <RecordTab key={chosen} projectId={projectId} kind={{ ...kinds[chosen]!, reads: ROW }} start={start} />
    </div>
  );
}

export function MarketingTab({ projectId }: { projectId: string }) {
  const { data: config } = useBusinessConfig(projectId);
  // The currency is undefined until the config has loaded. It is handed to all marketing kinds,
  // but discounts are the ones with a currency field, where it saves the user from typing it.
  const start = { currency: config?.currency };
  return <Kinds projectId={projectId} kinds={MARKETING} label="Marketing records" start={start} />;
}

export const ContentTab = ({ projectId }: { projectId: string }) => (
  <Kinds projectId={projectId} kinds={CONTENT} label="Content records" />
);

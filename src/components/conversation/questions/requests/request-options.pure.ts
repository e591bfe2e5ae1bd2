import { isRecord } from '@/common/daemon/json.pure';
import {
  flag,
  maybe,
  number,
  record,
  records,
  text,
  texts,
  told,
} from '@/src/components/conversation/cards/card-data.pure';

/** What the richer kinds of requests bring along. Every part may be missing. */

const ACTION = { type: text, value: text, label: text, style: text };
const PICTURE = { url: text, thumbnail_url: text };
const STEP = { label: text, status: text };

const entries = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

const readOptions = record({
  icon: text,
  primary_action: maybe(record(ACTION)),
  secondary_actions: records(ACTION),
  open_url: text,
  open_url_label: text,
  choices: records({
    id: text,
    label: text,
    description: text,
    preview: record({ thumbnail_url: text, alt: text }),
  }),
  allow_multiple: flag,
  warning: maybe(record({ level: text, message: text })),
  destination: maybe(record({ platform: text, page_name: text, audience: text })),
  content_preview: record({
    type: text,
    columns: texts,
    rows: (value) => entries(value).map((row) => entries(row).map(told)),
    truncated: flag,
    shown_items: number,
    expand_label: text,
    summary: text,
    format: text,
    body: text,
    attachments: records({ type: text, ...PICTURE }),
  }),
  what_to_do: text,
  task_summary: maybe(record({ label: text, details: records({ key: text, value: told }) })),
  screenshot: maybe(record({ ...PICTURE, highlight: record({ description: text }) })),
  error_details: maybe(record({ http_status: text, error_type: text, url: text, expected_element: text })),
  suggestion: text,
  auto_dismiss_seconds: number,
  progress: record({
    /** Without a state of their own they stand in the order in which they are done. */
    steps: (value) =>
      entries(value).map((step) =>
        isRecord(step) ? record(STEP)(step) : { label: text(step), status: undefined },
      ),
    current_step: number,
  }),
  result_summary: maybe(
    record({
      stats: records({ label: text, value: told }),
      proof_screenshots: records({ label: text, ...PICTURE }),
    }),
  ),
  details: record({ action_log: records({ time: text, action: text }), expand_label: text }),
  follow_up_actions: records({ label: text }),
});
export type RichOptions = ReturnType<typeof readOptions>;

export const RICH_TYPES = ['auth', 'decision', 'verification', 'sensitive', 'error', 'info'];

/** The options of a rich request; nothing where they come in another shape. */
export const richOptions = ({ type, options }: { type: string; options?: unknown }): RichOptions | null =>
  RICH_TYPES.includes(type) && isRecord(options) ? readOptions(options) : null;

const readChoices = records({ label: text, description: text });

/** What a simple choice offers. Agents on this computer may give plain texts. */
export const choicesOf = (options: unknown) =>
  readChoices(entries(options).map((option) => (isRecord(option) ? option : { label: option }))).filter(
    ({ label }) => label,
  );

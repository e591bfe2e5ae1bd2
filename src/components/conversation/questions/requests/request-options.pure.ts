/*
 * Reads the untyped options of a request into a known shape. Small field readers are combined into
 * one large reader, and the exported type is derived from it, so the two can't drift apart. Rich
 * requests pass a check of their type and shape first, while simple choices take a separate,
 * shorter path that also accepts plain texts.
 */
import { isRecord } from '@/common/daemon/json.pure';
import {
  cardFlag,
  cardMaybe,
  cardNumber,
  cardRecord,
  cardRecords,
  cardText,
  cardTexts,
  cardValue,
} from '@/src/components/conversation/cards/card-data.pure';

/** What the richer kinds of requests bring along. Every part may be missing. */

const ACTION = { type: cardText, value: cardText, label: cardText, style: cardText };
/**
 * Spread into attachments, the screenshot and the proof screenshots, so a field added here appears
 * in all three.
 */
const PICTURE = { url: cardText, thumbnail_url: cardText };
const STEP = { label: cardText, status: cardText };

/**
 * Anything but an array becomes an empty list, so the `map` calls on it can't throw.
 */
const entries = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

/**
 * A new option needs only an entry here; the type follows by itself.
 */
const readOptions = cardRecord({
  icon: cardText,
  primary_action: cardMaybe(cardRecord(ACTION)),
  secondary_actions: cardRecords(ACTION),
  open_url: cardText,
  open_url_label: cardText,
  choices: cardRecords({
    id: cardText,
    label: cardText,
    description: cardText,
    preview: cardRecord({ thumbnail_url: cardText, alt: cardText }),
  }),
  allow_multiple: cardFlag,
  warning: cardMaybe(cardRecord({ level: cardText, message: cardText })),
  destination: cardMaybe(cardRecord({ platform: cardText, page_name: cardText, audience: cardText })),
  content_preview: cardRecord({
    type: cardText,
    columns: cardTexts,
    // Rows are lists of cells rather than records, hence a reader of their own. A row that isn't a
    // list stays as an empty row, so the rows after it keep their positions: `[['a'], 'x', ['b']]`
    // gives three rows, the middle one empty.
    rows: (value) => entries(value).map((row) => entries(row).map(cardValue)),
    truncated: cardFlag,
    shown_items: cardNumber,
    expand_label: cardText,
    summary: cardText,
    format: cardText,
    body: cardText,
    attachments: cardRecords({ type: cardText, ...PICTURE }),
  }),
  what_to_do: cardText,
  task_summary: cardMaybe(
    cardRecord({ label: cardText, details: cardRecords({ key: cardText, value: cardValue }) }),
  ),
  screenshot: cardMaybe(cardRecord({ ...PICTURE, highlight: cardRecord({ description: cardText }) })),
  error_details: cardMaybe(
    cardRecord({ http_status: cardText, error_type: cardText, url: cardText, expected_element: cardText }),
  ),
  suggestion: cardText,
  auto_dismiss_seconds: cardNumber,
  progress: cardRecord({
    /** Without a state of their own they stand in the order in which they are done. */
    steps: (value) =>
      entries(value).map((step) =>
        isRecord(step) ? cardRecord(STEP)(step) : { label: cardText(step), status: undefined },
      ),
    current_step: cardNumber,
  }),
  result_summary: cardMaybe(
    cardRecord({
      stats: cardRecords({ label: cardText, value: cardValue }),
      proof_screenshots: cardRecords({ label: cardText, ...PICTURE }),
    }),
  ),
  details: cardRecord({
    action_log: cardRecords({ time: cardText, action: cardText }),
    expand_label: cardText,
  }),
  follow_up_actions: cardRecords({ label: cardText }),
});
export type RichOptions = ReturnType<typeof readOptions>;

/**
 * Used twice: it decides whose options are read here, and which answers the summary line may spell
 * out from their action and value. Adding a type changes both.
 */
export const RICH_TYPES = ['auth', 'decision', 'verification', 'sensitive', 'error', 'info'];

/** The options of a rich request; nothing where they come in another shape. */
export const richOptions = ({ type, options }: { type: string; options?: unknown }): RichOptions | null =>
  RICH_TYPES.includes(type) && isRecord(options) ? readOptions(options) : null;

/**
 * Reads records only, so a plain text such as "Blue" is first wrapped as `{ label: 'Blue' }`.
 * Entries whose label comes out empty are dropped after reading, since there would be nothing to
 * show for them.
 */
const readChoices = cardRecords({ label: cardText, description: cardText });

/** What a simple choice offers. Agents on this computer may give plain texts. */
export const choicesOf = (options: unknown) =>
  readChoices(entries(options).map((option) => (isRecord(option) ? option : { label: option }))).filter(
    ({ label }) => label,
  );

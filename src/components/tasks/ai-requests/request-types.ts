/*
 * Gives shape to the extra data that some requests carry and picks it out of an untyped options
 * value. richOptions does the only work at run time: it looks for the type in RICH_TYPES, asks
 * isRecord about the value, and then casts it. The cast checks none of the fields, so code that
 * reads them must cope with each one missing or in another shape.
 */
import { isRecord } from '@/common/daemon/json.pure';

/** What the richer kinds of requests bring along. Every part may be missing. */
export interface RequestAction {
  type: string;
  value: string;
  label: string;
  style?: string;
}

export interface Picture {
  url: string;
  thumbnail_url?: string;
}

/**
 * Told apart by type: columns and rows can be read only after a check for 'table', body and
 * attachments only after one for 'rich_text'.
 */
export type ContentPreview =
  | {
      type: 'table';
      columns?: string[];
      rows?: string[][];
      truncated?: boolean;
      shown_items?: number;
      expand_label?: string;
      summary?: string;
    }
  | { type: 'rich_text'; format?: string; body?: string; attachments?: (Picture & { type: string })[] }
  | { type: 'other' };

export interface RichOptions {
  icon?: string;
  primary_action?: RequestAction;
  secondary_actions?: RequestAction[];
  open_url?: string;
  open_url_label?: string;
  choices?: {
    id: string;
    label: string;
    description?: string;
    preview?: { thumbnail_url?: string; alt?: string };
  }[];
  allow_multiple?: boolean;
  warning?: { level?: string; message: string };
  destination?: { platform: string; page_name?: string; audience?: string };
  content_preview?: ContentPreview;
  what_to_do?: string;
  task_summary?: { label?: string; details?: { key: string; value: string }[] };
  screenshot?: Picture & { highlight?: { description?: string } };
  error_details?: { http_status?: number; error_type?: string; url?: string; expected_element?: string };
  suggestion?: string;
  auto_dismiss_seconds?: number;
  /**
   * A step is either a bare string or an object, so a reader has to tell them apart before it
   * takes the label.
   */
  progress?: { steps: (string | { label: string; status?: string })[]; current_step?: number };
  result_summary?: {
    stats: { label: string; value: string }[];
    proof_screenshots?: (Picture & { label: string })[];
  };
  details?: { action_log?: { time: string; action: string }[]; expand_label?: string };
  follow_up_actions?: { label: string }[];
}

/**
 * The comparison is exact, so 'Error' or an unlisted type gets null from richOptions even with a
 * full record of options.
 */
export const RICH_TYPES = ['auth', 'decision', 'verification', 'sensitive', 'error', 'info'];

/** The options of a rich request; nothing where they come in another shape. */
export const richOptions = ({ type, options }: { type: string; options?: unknown }): RichOptions | null =>
  RICH_TYPES.includes(type) && isRecord(options) ? (options as RichOptions) : null;

/*
 * Turns a raw step of an AI task into an item that a timeline can show. stepToTimelineItem first
 * derives the kind from type and status, and that kind then decides which detail is built. Titles,
 * summaries and details fall back step by step when fields are absent or blank, so a step with
 * only an id, a status and a time still gives a complete item. Nothing is kept between calls.
 */
import { firstText, isRecord } from '@/common/daemon/json.pure';
import type { TaskStep } from '@/common/records/ai-agent-task';
import { stripStepAnsi } from '@/common/text/terminal-text.pure';

type TimelineKind = 'error' | 'decision' | 'browser' | 'file' | 'desktop' | 'status';

/** One step of an AI task as people read it. */
export interface TaskTimelineItem {
  /**
   * The step's id with `step-` in front; `sourceId` holds it bare.
   */
  id: string;
  kind: TimelineKind;
  title: string;
  summary?: string;
  status: 'active' | 'completed' | 'failed' | 'pending';
  occurredAt: string;
  durationMs?: number;
  sourceId: string;
  /** Of interest only to those who look into how the agent works. */
  technical: boolean;
  detail?:
    | { kind: 'error'; message: string }
    | { kind: 'browser'; url?: string; title?: string; screenshotUrl?: string }
    | { kind: 'desktop'; screenshotUrl?: string }
    | { kind: 'text'; body: string };
}

type Step = Pick<TaskStep, 'id' | 'status' | 'created_at'> &
  Partial<
    Pick<
      TaskStep,
      'name' | 'type' | 'description' | 'errors' | 'error_message' | 'metadata' | 'results' | 'duration_ms'
    >
  >;

/**
 * Sought inside the normalized type, so entries must be lower-case letters and digits without
 * separators: 'web-search' becomes 'websearch' and matches, while an entry 'web-search' never
 * could.
 */
const BROWSER_WORDS = [
  'browser',
  'navigate',
  'webpage',
  'website',
  'websearch',
  'openurl',
  'clickonref',
  'typeinref',
];
const TECHNICAL_WORDS = ['heartbeat', 'telemetry', 'debug', 'listtools', 'initialize'];

const normalized = (type: string) => type.toLowerCase().replace(/[^a-z0-9]/g, '');
const has = (type: string, words: readonly string[]) => words.some((word) => normalized(type).includes(word));

function kindOf(type: string, status: string): TimelineKind {
  // The order decides. Failure comes first, so a failed question is an error, and the word lists
  // come before the prefix, so 'bridge:clickOnRef' is 'browser' and not 'desktop'.
  if (status === 'failed') return 'error';
  if (type === 'human-in-the-loop') return 'decision';
  if (has(type, BROWSER_WORDS)) return 'browser';
  if (has(type, ['file']) || type.startsWith('e2b-')) return 'file';
  return type.startsWith('bridge:') ? 'desktop' : 'status';
}

function titleOfType(type: string): string {
  // 'bridge:clickOnRef' loses its prefix, is split to 'click On Ref' and ends as 'Click On Ref'. A
  // bare 'bridge:' leaves nothing and becomes 'Working'.
  const words = type
    .replace(/^bridge:/, '')
    .replace(/[-_:]/g, ' ')
    .replace(/([a-z])([A-Z])/g, '$1 $2')
    .trim();
  return words ? words[0]!.toUpperCase() + words.slice(1) : 'Working';
}

/**
 * A status that isn't listed here becomes 'pending' in stepToTimelineItem.
 */
const STATUS: Readonly<Record<string, TaskTimelineItem['status']>> = {
  in_progress: 'active',
  completed: 'completed',
  failed: 'failed',
};

const SCREENSHOT_KEYS = ['screenshot_url', 'screenshotUrl', 'screenshot'];

/** A picture of what the agent saw, wherever its tool put it. */
function screenshotOf({ metadata, results }: Step): string | undefined {
  const data = isRecord(results) ? results.data : undefined;
  // The first usable address wins, with metadata before results and results before the data nested
  // in them.
  for (const place of [metadata, results, data]) {
    if (!isRecord(place)) continue;
    for (const key of SCREENSHOT_KEYS) {
      const address = place[key];
      // A value of another form, such as a relative path, is passed over and the search goes on.
      if (typeof address === 'string' && /^(?:https?:\/\/|data:image\/)/i.test(address)) return address;
    }
  }
  return undefined;
}

function detailOf(kind: TimelineKind, step: Step, summary?: string): TaskTimelineItem['detail'] {
  const screenshotUrl = screenshotOf(step);
  if (kind === 'error') {
    const { error_message, errors } = step;
    // `errors` can be a text itself or a record with a message, so both are offered after
    // `error_message`.
    const message = firstText(error_message, errors, isRecord(errors) ? errors.message : null);
    return { kind, message: stripStepAnsi(message ?? '').trim() || 'Step failed' };
  }
  if (kind === 'browser') {
    const { url, page_url, pageUrl } = step.metadata ?? {};
    const address = url ?? page_url ?? pageUrl;
    return { kind, url: typeof address === 'string' ? address : undefined, title: summary, screenshotUrl };
  }
  if (kind === 'desktop') return { kind, screenshotUrl };
  return summary ? { kind: 'text', body: summary } : undefined;
}

export function stepToTimelineItem(step: Step): TaskTimelineItem {
  const type = step.type ?? '';
  const kind = kindOf(type, step.status);
  // A blank description becomes undefined, which also leaves a plain step without a detail.
  const summary = step.description?.trim() || undefined;
  return {
    id: `step-${step.id}`,
    kind,
    title: step.name?.trim() || titleOfType(type),
    summary,
    status: STATUS[step.status] ?? 'pending',
    occurredAt: step.created_at,
    durationMs: step.duration_ms ?? undefined,
    sourceId: step.id,
    technical: type.startsWith('config:') || type === 'list-toolkits' || has(type, TECHNICAL_WORDS),
    detail: detailOf(kind, step, summary),
  };
}

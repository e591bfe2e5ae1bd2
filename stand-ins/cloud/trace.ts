import { ConversationArtifact, ConversationStep } from '@/common/records/conversation';
import { anything, flag, text, wordOf } from '@/common/records/schema';
import type { CloudCall } from './call';
import { fieldsOf, only, readChanges, readNew } from './fields';
import type { ArtifactRow, StepRow } from './rows';
import type { Condition, RowQuery } from './store';

/**
 * What agents leave behind while they work: steps and artifacts. They hang below a conversation or below an
 * attempt of a task's step, and read alike from either.
 */

export const FINAL = ['completed', 'failed', 'cancelled', 'skipped'];

const STEP = {
  ...fieldsOf(ConversationStep, {
    type: { required: true },
    status: { initial: 'in_progress' },
    subtask_id: 'ours',
    started_at: 'ours',
    ended_at: 'ours',
  }),
  /** These come in any form. */
  input: anything(),
  output: anything(),
  error: anything(),
};

const ARTIFACT = {
  ...fieldsOf(ConversationArtifact, {
    kind: { required: true },
    cloud_url: { from: 'url' },
    subtask_id: 'ours',
    subtask_title: 'ours',
    promoted_at: 'ours',
    promoted_note: 'ours',
  }),
  location: wordOf('local', 'cloud'),
  ref_id: text(),
  data: anything(),
};

type Origin = Pick<StepRow, 'conversation_id' | 'run_id' | 'subtask_id'>;

export function addTraceStep(
  call: CloudCall,
  parent: string,
  origin: Origin,
  more: Partial<StepRow> = {},
): StepRow {
  const { store } = call;
  const fields = readNew(STEP, call.body);
  const started_at = store.now();
  const series = store.place(parent)?.project ?? parent;
  return store.insert('step', parent, {
    seq: store.next(`step:${series}`),
    ...origin,
    ...fields,
    ...more,
    started_at,
    ended_at: FINAL.includes(fields.status) ? started_at : null,
  });
}

/** Takes a step's outcome; a final status ends it. */
export function settleTraceStep(call: CloudCall, step: StepRow): StepRow {
  const changes = readChanges(only(STEP, 'status', 'output', 'error'), call.body);
  const ends = FINAL.includes(changes.status ?? '') && !step.ended_at;
  return call.store.change('step', step.id, { ...changes, ...(ends && { ended_at: call.store.now() }) });
}

export function addArtifact(call: CloudCall, parent: string, origin: Origin): ArtifactRow {
  const { promote, promote_note } = readNew({ promote: flag(), promote_note: text() }, call.body);
  return call.store.insert('artifact', parent, {
    ...origin,
    ...readNew(ARTIFACT, call.body),
    promoted_at: promote ? call.store.now() : null,
    promoted_note: promote_note,
  });
}

const TEXT_SHOWN = 2000;

const short = (value: unknown): unknown => {
  if (typeof value === 'string') return value.slice(0, TEXT_SHOWN);
  if (Array.isArray(value)) return value.map(short);
  if (typeof value !== 'object' || value === null) return value;
  return Object.fromEntries(Object.entries(value).map(([key, entry]) => [key, short(entry)]));
};

/** A step as lists show it: without what it put out, which can be long. */
export const stepInList = ({ output: _, ...step }: StepRow) => ({ ...step, input: short(step.input) });

/**
 * A window of rows in rising order: those after one cursor, those before another, or the newest.
 */
export function cursorWindow<T>(
  read: (query: RowQuery) => T[],
  field: string,
  { after, before, limit }: { after?: string | number; before?: string | number; limit: number },
  where: Record<string, Condition | undefined> = {},
): T[] {
  if (after !== undefined)
    return read({ where: { ...where, [field]: { above: after } }, order: `${field} asc`, limit });
  const older = before === undefined ? where : { ...where, [field]: { below: before } };
  return read({ where: older, order: `${field} desc`, limit }).reverse();
}

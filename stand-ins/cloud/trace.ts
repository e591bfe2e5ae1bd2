import type { Call } from './call';
import { anything, type Body, type Fields, flag, number, oneOf, readChanges, readNew, text } from './fields';
import type { Artifact, Step } from './rows';
import type { Condition, Query } from './store';

/**
 * What agents leave behind while they work: steps and artifacts. They hang below a conversation or below an
 * attempt of a task's step, and read alike from either.
 */

export const FINAL = ['completed', 'failed', 'cancelled', 'skipped'];

const STEP: Fields = {
  type: text({ required: true }),
  title: text(),
  status: text({ initial: 'in_progress' }),
  agent: text(),
  message_id: text(),
  ref_type: text(),
  ref_id: text(),
  input: anything(),
  output: anything(),
  error: anything(),
};

const ARTIFACT: Fields = {
  kind: text({ required: true }),
  title: text(),
  description: text(),
  location: oneOf(['local', 'cloud'], { initial: 'local' }),
  mime_type: text(),
  size_bytes: number(),
  local_path: text(),
  cloud_url: text({ from: ['url'] }),
  ref_type: text(),
  ref_id: text(),
  data: anything(),
};

type Origin = Pick<Step, 'conversation_id' | 'run_id' | 'subtask_id'>;

export function addStep(call: Call, parent: string, origin: Origin, more: Partial<Step> = {}): Step {
  const { store } = call;
  const fields = readNew(STEP, call.body) as Partial<Step>;
  const started_at = store.now();
  const series = store.place(parent)?.project ?? parent;
  return store.insert('step', parent, {
    seq: store.next(`step:${series}`),
    ...origin,
    ...fields,
    ...more,
    started_at,
    ended_at: FINAL.includes(fields.status ?? '') ? started_at : null,
  });
}

/** Takes a step's outcome; a final status ends it. */
export function settleStep(call: Call, step: Step): Step {
  const { status, output, error } = STEP as Record<'status' | 'output' | 'error', Fields[string]>;
  const changes = readChanges({ status, output, error }, call.body) as Partial<Step>;
  const ends = FINAL.includes(changes.status ?? '') && !step.ended_at;
  return call.store.change('step', step.id, { ...changes, ...(ends && { ended_at: call.store.now() }) });
}

export function addArtifact(call: Call, parent: string, origin: Origin): Artifact {
  const more: Body = readNew({ promote: flag(), promote_note: text() }, call.body);
  return call.store.insert('artifact', parent, {
    ...origin,
    ...(readNew(ARTIFACT, call.body) as Partial<Artifact>),
    promoted_at: more.promote ? call.store.now() : null,
    promoted_note: (more.promote_note as string | null) ?? null,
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
export const stepInList = ({ output: _, ...step }: Step) => ({ ...step, input: short(step.input) });

/**
 * A window of rows in rising order: those after one cursor, those before another, or the newest.
 */
export function cursorWindow<T>(
  read: (query: Query) => T[],
  field: string,
  { after, before, limit }: { after?: string | number; before?: string | number; limit: number },
  where: Record<string, Condition | undefined> = {},
): T[] {
  if (after !== undefined)
    return read({ where: { ...where, [field]: { above: after } }, order: `${field} asc`, limit });
  const older = before === undefined ? where : { ...where, [field]: { below: before } };
  return read({ where: older, order: `${field} desc`, limit }).reverse();
}
